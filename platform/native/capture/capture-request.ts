/** What a member shares. A display takes precedence over windows. */
export interface CaptureRequest {
  /** Each window gets its own area in the picture. A menu is also drawn over the windows that it covers. */
  windows: number[]
  /** Menus, dialogs and the like, drawn over the windows that they cover. */
  attachedWindows: number[]
  display?: SharedDisplay
}

export interface SharedDisplay {
  id: number
  /** 0xrrggbb. Without it no border is drawn around a shared display. */
  borderColor?: number
  /** The PipeWire node with its picture. Without it the picture is put together from the windows in sight there. */
  castNode?: number
}

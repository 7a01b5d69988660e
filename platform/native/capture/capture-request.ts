import type { Size } from 'electron'

/** What a member shows the others. A display goes before windows. */
export interface CaptureRequest {
  /** Each gets a place of its own in the picture. */
  windows: number[]
  /** Menus, dialogs and the like, drawn over the windows that they cover. */
  attachedWindows: number[]
  display?: SharedDisplay
  /** The size of the display that the session is on: it decides how large a picture may get. */
  displaySize: Size
}

export interface SharedDisplay {
  id: number
  /** 0xrrggbb; without it no border shows the member what the others see. */
  borderColor?: number
}

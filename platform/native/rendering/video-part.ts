/** Maps one of the sharer's windows in a video to the local window that shows it. */
export interface VideoPart {
  /** The native id of our window. */
  host: number
  /** The id under which the sharer sends the window or display. */
  remoteId: number
  /** The margins of our window that the video doesn't cover. */
  insets: Insets
  /** The background until the first frame arrives, as 0xrrggbb. */
  color: number
  isPaused: boolean
}

export interface Insets {
  top: number
  left: number
  bottom: number
  right: number
}

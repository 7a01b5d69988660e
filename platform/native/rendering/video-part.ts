/** The part of a video that shows one of the sharer's windows, and the window of ours that it is drawn into. */
export interface VideoPart {
  /** The native id of our window. */
  host: number
  /** The id under which the sharer sends the window or display. */
  remoteId: number
  /** What stays free at the sides of our window. */
  insets: Insets
  /** 0xrrggbb, where there is no picture yet. */
  color: number
  isPaused: boolean
}

export interface Insets {
  top: number
  left: number
  bottom: number
  right: number
}

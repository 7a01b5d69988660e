export interface VideoEncoding {
  /** The most bits per second; without it the engine's own limit holds. */
  bitrate?: number
  /**
   * The encoder spends its bits on a changed picture at once, and the engine probes for the link's rate also while
   * the picture rests. Not for VP9, which then sends only 5 frames per second.
   */
  isScreencast: boolean
}

/** How this process sends video: for new tracks, and for connections from their next negotiation on. */
export const videoEncoding: { current: VideoEncoding } = { current: { isScreencast: false } }

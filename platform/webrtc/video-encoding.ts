export interface VideoEncoding {
  /** The maximum, in bits per second. Without it libwebrtc's default applies. */
  bitrate?: number
  /**
   * The encoder then spends its bits on a changed picture at once, and libwebrtc keeps probing the bandwidth while the
   * picture is still. Not for VP9, which would send only 5 frames per second.
   */
  isScreencast: boolean
}

/** How this process sends video: for new tracks, and for connections from their next negotiation on. */
export const videoEncoding: { current: VideoEncoding } = { current: { isScreencast: false } }

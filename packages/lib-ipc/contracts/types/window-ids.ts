export interface WindowIds {
  /** Names the window in `browser-window-orvelle`. */
  bwId: number
  /** Names its page in the registry, the relay and direct messages. */
  wcId: number
}

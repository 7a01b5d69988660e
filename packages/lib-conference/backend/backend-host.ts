import type { MediaEffects } from '../conference/media-effects.ts'
import type { ConferenceLibrary } from '../library/conference-library.ts'

/** What a backend needs of its process; the main process and the session window each have their own. */
export interface BackendHost {
  library: ConferenceLibrary
  /** False with `--no-p2p` on the command line. */
  isP2pAllowed: boolean
  /** Sends a record to a window on a plain channel, or says why it can't. */
  sendToWindow(webContentsId: number, channel: string, ...args: unknown[]): 'sent' | 'missing' | 'destroyed'
  /** Only the session window has them. */
  effects?: MediaEffects
}

import type { MediaEffects } from '../conference/media-effects.ts'
import type { ConferenceLibrary } from '../library/conference-library.ts'
import type { RtcStatsRecord } from './send-rtc-metrics.ts'

/** What a backend needs of its process; the main process and the session window each have their own. */
export interface BackendHost {
  library: ConferenceLibrary
  /** False with `--no-p2p` on the command line. */
  isP2pAllowed: boolean | Promise<boolean>
  /** Sends a record to a window on a plain channel, or says why it can't. */
  sendToWindow(webContentsId: number, channel: string, ...args: unknown[]): 'sent' | 'missing' | 'destroyed'
  /** From now on the records of this process's peer connections go there. */
  traceStatistics(onRecord: (record: RtcStatsRecord) => void): StatisticsTracer
  /** Only the session window has them. */
  effects?: MediaEffects
}

/** Takes entries beside those that it makes itself. */
export interface StatisticsTracer {
  entry(name: string, peerConnectionId: string | null, value: unknown): void
  identity(name: string, peerConnectionId: string | null, value: unknown): void
}

import type { MediaEffects } from '../conference/media-effects.ts'
import type { ConferenceLibrary } from '../library/conference-library.ts'
import type { RtcStatsRecord } from './send-rtc-metrics.ts'

/** What a backend needs from its process. The main process and the session window each provide one. */
export interface BackendHost {
  library: ConferenceLibrary
  /** False with `--no-p2p` on the command line. */
  isP2pAllowed: boolean | Promise<boolean>
  /** Sends to a window on an IPC channel, and returns whether that worked or why not. */
  sendToWindow(webContentsId: number, channel: string, ...args: unknown[]): 'sent' | 'missing' | 'destroyed'
  /** Sends the records of this process's peer connections to the callback from now on. */
  traceStatistics(onRecord: (record: RtcStatsRecord) => void): StatisticsTracer
  /** Only the session window has media effects. */
  effects?: MediaEffects
}

/** Accepts extra entries besides those that the tracer records itself. */
export interface StatisticsTracer {
  entry(name: string, peerConnectionId: string | null, value: unknown): void
  identity(name: string, peerConnectionId: string | null, value: unknown): void
}

import type { RequestDurations } from './request-durations.ts'

/** Ends what the call that returned it began. */
export type End = () => void

/** How this process sends to the others and hears them. `undefined` as a window means the main process. */
export interface Transport {
  /** The contents id of this process's own page. */
  readonly ownId: number | undefined
  readonly durations: RequestDurations
  /** Throws when the channel can't carry an argument; a window that has gone gets nothing. */
  send(window: number | undefined, channel: string, ...args: unknown[]): void
  /** `sender` is known in the main process only. */
  listen(channel: string, listener: (sender: number | undefined, ...args: unknown[]) => void): End
  removeAllListeners(channel: string): void
  /** Calls back once, when the window is closed. */
  whenGone(window: number, callback: () => void): End
  /** Throws when no client can be made for a service hosted there. */
  checkHost(window: number | undefined): void
}

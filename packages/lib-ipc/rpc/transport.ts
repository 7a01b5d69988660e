import type { End } from '@orvelle/lib-base/scope.ts'
import type { RequestDurations } from './request-durations.ts'

/** Sends messages to other processes and listens for theirs. A `window` of undefined means the main process. */
export interface Transport {
  /** The WebContents id of this process's page. */
  readonly ownId: number | undefined
  readonly durations: RequestDurations
  /** Throws if an argument can't be cloned. Messages to a closed window are dropped. */
  send(window: number | undefined, channel: string, ...args: unknown[]): void
  /** `sender` is known in the main process only. */
  listen(channel: string, listener: (sender: number | undefined, ...args: unknown[]) => void): End
  removeAllListeners(channel: string): void
  /**
   * Calls back once, when the window is closed. If it has closed before, a page learns that from the answer to its next
   * message.
   */
  whenGone(window: number, callback: () => void): End
  /** Throws if this process can't be a client of a service that is hosted there. */
  checkHost(window: number | undefined): void
}

import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { LibraryConference } from '../library/conference-library.ts'
import type { BackendHost } from './backend-host.ts'

/** The windows that subscribe to a conference's statistics, each on its own channel. */
export class StatisticsSubscriptions {
  readonly #sendToWindow: BackendHost['sendToWindow']
  readonly #logger: Logger
  /** The unsubscribe functions, by channel and window. */
  readonly #ends = new Map<string, () => void>()

  constructor(sendToWindow: BackendHost['sendToWindow'], logger: Logger) {
    this.#sendToWindow = sendToWindow
    this.#logger = logger
  }

  subscribe(conference: LibraryConference, isLocal: boolean, channel: string, webContentsId: number): void {
    const key = keyOf(channel, webContentsId)
    if (this.#ends.has(key)) {
      throw new Error(`subscribeTo${isLocal ? 'Local' : 'Remote'}Stats: ${key} already registered`)
    }
    const event = isLocal ? 'cq.local_stats_updated' : 'cq.remote_stats_updated'
    const send = (...statistics: unknown[]) => {
      const result = this.#sendToWindow(webContentsId, channel, ...statistics)
      if (result === 'missing') this.#logger.error('No window follows these statistics', { webContentsId })
      if (result !== 'sent') this.unsubscribe(channel, webContentsId)
    }
    conference.addEventListener(event, send)
    this.#ends.set(key, () => conference.removeEventListener(event, send))
  }

  unsubscribe(channel: string, webContentsId: number): void {
    const key = keyOf(channel, webContentsId)
    this.#ends.get(key)?.()
    this.#ends.delete(key)
  }

  endAll(): void {
    for (const end of this.#ends.values()) end()
    this.#ends.clear()
  }
}

const keyOf = (channel: string, webContentsId: number) => `${channel}-${webContentsId}`

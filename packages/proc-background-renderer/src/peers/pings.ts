import type { PingResult } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { DataChannelEvent, type PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { Peer } from './peer.ts'

const logger = rootLogger.namespace('message-handler').oncePerSecond()
const echoLimitMs = 10_000

/** Measures the round trip to one member, and answers that member's pings. */
export class Pings {
  readonly #peer: Pick<Peer, 'scope' | 'user' | 'send'>
  #lastId = 0
  #pending?: { id: number; result: Promise<PingResult>; finish(result: PingResult): void }

  constructor(peer: Pick<Peer, 'scope' | 'user' | 'send'>) {
    this.#peer = peer
  }

  /** While a ping is under way, returns that ping's result. A member who leaves counts as not answering. */
  send(data?: string): Promise<PingResult> {
    if (this.#pending) return this.#pending.result
    const { promise: result, resolve } = Promise.withResolvers<PingResult>()
    const id = ++this.#lastId
    const waiting = this.#peer.scope.child()
    const finish = (answer: PingResult) => {
      resolve(answer)
      waiting.end()
    }
    this.#pending = { id, result, finish }
    waiting.add(() => {
      this.#pending = undefined
      resolve({ rtt: 0, trip1: 0, trip2: 0, user: this.#peer.user.jid, timeout: true })
    })
    waiting.after(echoLimitMs, () => waiting.end())
    this.#peer.send({ event: DataChannelEvent.PING, id, data, date1: Date.now() })
    return result
  }

  receive(ping: PeerMessage<'PING'>): void {
    const { id, date1, date2 } = ping
    const now = Date.now()
    if (date2 === undefined) {
      this.#peer.send({ ...ping, date2: now })
      logger.info('Received ping request', { latency: now - date1 })
      return
    }
    const times = { rtt: now - date1, trip1: date2 - date1, trip2: now - date2 }
    if (this.#pending?.id === id) this.#pending.finish({ ...times, user: this.#peer.user.jid })
    logger.info('Received ping response', times)
  }
}

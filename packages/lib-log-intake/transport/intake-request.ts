import type { Runtime } from '../core/runtime.ts'
import type { Attempt, Endpoint, Track } from './endpoint.ts'

/** The largest batch, which is also what keep-alive requests are used for. */
export const batchBytesLimit = 16 * 1024
const queueBytesLimit = 20 * 1024 * 1024
/** Chromium carries about 64 KB of keep-alive bodies at a time, and refuses the rest. */
const mostRequestsAtOnce = 3
const requestLimitMs = 30_000
const firstBackoffMs = 1000
const longestBackoffMs = 60_000

export interface Payload {
  data: string
  bytesCount: number
}

interface Delivery extends Payload, Pick<Attempt, 'retry'> {
  endpoint: Endpoint
}

/** Posts payloads to every endpoint of a track, a few at a time, and keeps them while the intake is out of reach. */
export class IntakeRequest {
  readonly #runtime: Runtime
  readonly #track: Track
  readonly #endpoints: Endpoint[]
  readonly #reportError: (message: string) => void
  readonly #queue: Delivery[] = []
  /** Of the deliveries that wait or are under way. */
  #heldBytes = 0
  #underWay = 0
  /** Above zero while the intake is failing; one request at a time then probes it. */
  #backoffMs = 0
  #isPaused = false
  #overflow: 'none' | 'happened' | 'reported' = 'none'

  constructor(runtime: Runtime, track: Track, endpoints: Endpoint[], reportError: (message: string) => void) {
    this.#runtime = runtime
    this.#track = track
    this.#endpoints = endpoints
    this.#reportError = reportError
  }

  send(payload: Payload): void {
    for (const endpoint of this.#endpoints) {
      if (this.#heldBytes + payload.bytesCount <= queueBytesLimit) {
        this.#heldBytes += payload.bytesCount
        this.#queue.push({ ...payload, endpoint })
      } else if (this.#overflow === 'none') this.#overflow = 'happened'
    }
    this.#pump()
  }

  /** One attempt that can outlive the page. */
  sendOnExit(payload: Payload): void {
    for (const endpoint of this.#endpoints) {
      const isTaken =
        payload.bytesCount < batchBytesLimit && navigator.sendBeacon?.(endpoint({ api: 'beacon' }), payload.data)
      if (!isTaken) void post({ ...payload, endpoint }, 'fetch')
    }
  }

  #pump(): void {
    const mostAtOnce = this.#backoffMs > 0 ? 1 : mostRequestsAtOnce
    while (!this.#isPaused && this.#underWay < mostAtOnce && this.#queue.length > 0) {
      this.#deliver(this.#queue.shift()!).catch(this.#runtime.monitor.reportMonitorError)
    }
  }

  async #deliver(delivery: Delivery): Promise<void> {
    const mayKeepAlive = delivery.bytesCount < batchBytesLimit && !this.#runtime.features.has('avoid_fetch_keepalive')
    this.#underWay++
    const status = (mayKeepAlive && (await post(delivery, 'fetch-keepalive'))) || (await post(delivery, 'fetch'))
    this.#underWay--
    if (status === 0 || status === 408 || status === 429 || status >= 500) {
      this.#queue.unshift({
        ...delivery,
        retry: { count: (delivery.retry?.count ?? 0) + 1, lastFailureStatus: status },
      })
      return this.#pause()
    }
    this.#heldBytes -= delivery.bytesCount
    this.#backoffMs = 0
    if (this.#overflow === 'happened') {
      this.#overflow = 'reported'
      this.#reportError(`Reached max ${this.#track} events size queued for upload: 20MiB`)
    }
    this.#pump()
  }

  #pause(): void {
    if (this.#isPaused) return
    this.#isPaused = true
    this.#backoffMs = Math.min(longestBackoffMs, this.#backoffMs * 2 || firstBackoffMs)
    this.#runtime.monitor.after(this.#backoffMs, () => {
      this.#isPaused = false
      this.#pump()
    })
  }
}

/** Returns the status, or 0 without an answer. It sets no header, so the browser needs no preflight. */
async function post({ endpoint, data, retry }: Delivery, api: Attempt['api']): Promise<number> {
  try {
    const { status } = await fetch(endpoint({ api, retry }), {
      method: 'POST',
      body: data,
      mode: 'cors',
      keepalive: api === 'fetch-keepalive',
      signal: AbortSignal.timeout(requestLimitMs),
    })
    return status
  } catch {
    return 0 // The caller decides whether to try again.
  }
}

import type { End } from '@orvelle/lib-base/scope.ts'
import type { Transport } from './transport.ts'

/** Switches the measuring of requests on and off in every process. */
export interface TimingsFlag {
  sendRequestDurations: boolean
  reportInflightRequests: false
}

export const timingsChannel = 'timings-capture'
export const timingsFlagChannel = 'timings-capture.shouldReportTimings'

/** Measures this process's requests while timings capture is enabled. */
export class RequestDurations {
  readonly #transport: Transport
  #isWanted = false

  constructor(transport: Transport) {
    this.#transport = transport
    transport.listen(timingsFlagChannel, (_sender, flag) => {
      this.#isWanted = (flag as TimingsFlag).sendRequestDurations
    })
  }

  /** Starts a measurement and returns a function that ends and reports it. */
  begin(channel: string, propKey: string): End | undefined {
    if (!this.#isWanted) return undefined
    const start = Date.now()
    return () => this.report(channel, propKey, Date.now() - start)
  }

  report(channel: string, key: string, durationMs: number): void {
    if (this.#isWanted) this.#transport.send(undefined, timingsChannel, 'addTiming', channel, key, durationMs)
  }
}

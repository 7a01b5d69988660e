import type { StatisticsTracer } from '../backend/backend-host.ts'
import type { RtcStatsRecord } from '../backend/send-rtc-metrics.ts'
import { maskAddresses } from './mask-addresses.ts'

/** Gives what happens to peer connections its time and hands it on, without the members' addresses. */
export class RtcStatsTracer implements StatisticsTracer {
  readonly #onRecord: (record: RtcStatsRecord) => void

  constructor(onRecord: (record: RtcStatsRecord) => void) {
    this.#onRecord = onRecord
  }

  entry(name: string, peerConnectionId: string | null, value: unknown): void {
    this.#onRecord({
      type: 'stats-entry',
      data: [name, peerConnectionId, maskAddresses(name, value), Date.now()],
    })
  }

  identity(name: string, peerConnectionId: string | null, value: unknown): void {
    this.#onRecord({ type: 'identity', data: [name, peerConnectionId, value, Date.now()] })
  }
}

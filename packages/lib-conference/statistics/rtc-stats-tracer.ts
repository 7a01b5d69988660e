import type { StatisticsTracer } from '../backend/backend-host.ts'
import type { RtcStatsRecord } from '../backend/send-rtc-metrics.ts'
import { maskAddresses } from './mask-addresses.ts'

/** Timestamps peer connection events, masks the members' addresses and forwards the records. */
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

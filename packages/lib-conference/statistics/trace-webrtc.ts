import type { BackendHost, StatisticsTracer } from '../backend/backend-host.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { RtcStatsTracer } from './rtc-stats-tracer.ts'
import { traceMediaRequests } from './trace-media-requests.ts'
import { tracedPeerConnection } from './traced-peer-connection.ts'

/** Takes one entry; the value is only read inside, so that its failure can't disturb a call. */
export type Trace = (name: string, peerConnectionId: string | null, readValue: () => unknown) => void

/**
 * Wraps what this process does with WebRTC, once and before the client library looks for its peer connections. The
 * answer chooses who gets the records from then on.
 */
export function traceWebrtc(): NonNullable<BackendHost['traceStatistics']> {
  const logger = rootLogger.namespace('rtc-stats')
  let tracer: StatisticsTracer | undefined
  const trace: Trace = (name, peerConnectionId, readValue) => {
    try {
      tracer?.entry(name, peerConnectionId, readValue())
    } catch (error) {
      logger.error(`Failed to trace ${name}`, { [errorTrackingKey]: error })
    }
  }
  globalThis.RTCPeerConnection = tracedPeerConnection(globalThis.RTCPeerConnection, trace)
  traceMediaRequests(navigator.mediaDevices, trace)
  return (onRecord) => (tracer = new RtcStatsTracer(onRecord))
}

import type { BackendHost, StatisticsTracer } from '../backend/backend-host.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { RtcStatsTracer } from './rtc-stats-tracer.ts'
import { traceMediaRequests } from './trace-media-requests.ts'
import { tracedPeerConnection } from './traced-peer-connection.ts'

/** Records one entry. The value is read lazily, so that an error in reading it can't disturb the call. */
export type Trace = (name: string, peerConnectionId: string | null, readValue: () => unknown) => void

/**
 * Instruments WebRTC in this process. Call it once, before the client library looks up RTCPeerConnection. Returns a
 * function that sets the receiver of the records.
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

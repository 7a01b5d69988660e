import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { type RtcStatsRecord, RtcStatsTracer } from './rtc-stats-tracer.ts'
import { traceMediaRequests } from './trace-media-requests.ts'
import { tracedPeerConnection } from './traced-peer-connection.ts'

/** Records one entry. The value is read lazily, so that an error in reading it can't disturb the call. */
export type Trace = (name: string, peerConnectionId: string | null, readValue: () => unknown) => void

/** Sends the records of this process's peer connections to the callback from now on. */
export type TraceStatistics = (onRecord: (record: RtcStatsRecord) => void) => Pick<RtcStatsTracer, 'entry' | 'identity'>

/**
 * Instruments WebRTC in this process. Call it once, before the client library looks up RTCPeerConnection. Returns a
 * function that sets the receiver of the records.
 */
export function traceWebrtc(): TraceStatistics {
  const logger = rootLogger.namespace('rtc-stats')
  let tracer: RtcStatsTracer | undefined
  const trace: Trace = (name, peerConnectionId, readValue) => {
    try {
      tracer?.entry(name, peerConnectionId, readValue())
    } catch (error) {
      logger.report(`Failed to trace ${name}`, error)
    }
  }
  globalThis.RTCPeerConnection = tracedPeerConnection(globalThis.RTCPeerConnection, trace)
  traceMediaRequests(navigator.mediaDevices, trace)
  return (onRecord) => (tracer = new RtcStatsTracer(onRecord))
}

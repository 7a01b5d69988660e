import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { BackendRole } from '@orvelle/lib-ipc/contracts/types/conference.ts'

/** One entry of the statistics tracer. */
export interface RtcStatsRecord {
  type: 'stats-entry' | 'identity'
  data: [name: string, peerConnectionId: string | null, value: unknown, time: number]
}

export async function sendRtcMetrics(
  session: Pick<SessionApi, 'sendRtcMetrics'>,
  role: BackendRole,
  { data: [name, peerConnectionId, value, time] }: RtcStatsRecord,
): Promise<void> {
  const tags = [`role:${role}`]
  if (peerConnectionId) tags.unshift(`pc_id:${peerConnectionId}`, `p2p:${peerConnectionId.endsWith('_p2p')}`)
  await session.sendRtcMetrics([name, value], time, tags)
}

import type { ConferenceStatistics, LocalConferenceStatistics } from '@orvelle/lib-ipc/contracts/types/conference.ts'

/** The rows of the three tables that show one conference's newest samples. */
export function statisticsRows(local: LocalConferenceStatistics, remote: Record<string, ConferenceStatistics>) {
  const { bridgeCount, bandwidth, transport = [], framerate = {} } = local
  return {
    connections: [
      connectionRow('me', local, [shown(bridgeCount), downAndUp(bandwidth)]),
      ...Object.entries(remote).map(([id, sample]) => connectionRow(id, sample, ['N/A', 'N/A'])),
    ],
    transports: transport.map(({ type, p2p, rtt, ip, localCandidateType, remoteCandidateType }) => {
      return [type, p2p, rtt, ip, localCandidateType, remoteCandidateType]
    }),
    framerates: Object.entries(framerate).flatMap(([id, sources]) =>
      Object.entries(sources).map(([source, fps]) => [id, source, fps]),
    ),
  }
}

function connectionRow(who: string, sample: ConferenceStatistics, localOnly: (string | number | undefined)[]) {
  const { connectionQuality, jvbRTT, bitrate, packetLoss } = sample
  return [who, connectionQuality, jvbRTT ?? 'MISS', ...localOnly, downAndUp(bitrate), packetLoss?.total]
}

/** The client library leaves out a figure that it hasn't measured, or gives NaN. */
const shown = (figure?: number) => (Number.isFinite(figure) ? figure : '')

const downAndUp = (rates?: { download: number; upload: number }) =>
  rates && `${shown(rates.download)} / ${shown(rates.upload)}`

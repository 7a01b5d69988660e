import type { CallQualityDescriptor } from '@orvelle/lib-ipc/contracts/types/call-quality.ts'

/** Each part's share of the score. */
export const weights = {
  performance: 0.5,
  capRTT: 0.2,
  capJitsiQuality: 0.15,
  AVRTT: 0.1,
  AVJitsiQuality: 0.05,
}

/** Round trips in milliseconds, packet loss in percent. */
export const qualityThresholds = {
  network: {
    rtt: { capturer: { excellent: 100, good: 200 }, av: { excellent: 150, good: 300 } },
    packetLoss: { excellent: 22, bad: 38 },
  },
}
export type QualityThresholds = typeof qualityThresholds

export function calculateRTTScore(kind: 'av' | 'capturer', thresholds: QualityThresholds, rtt?: number): number {
  const { excellent, good } = thresholds.network.rtt[kind]
  if (rtt === undefined || rtt < excellent) return 100
  return rtt < good ? 60 : 0
}

/** Rates how well the machine keeps up, based on the time it takes to read the window list. */
export function calculatePerformanceScore(stats: CallQualityDescriptor['performance']['stats']): number {
  const average = stats.getWindowVisibleData?.avg15secs ?? 0
  if (average < 250) return 100
  return average < 350 ? 40 : 0
}

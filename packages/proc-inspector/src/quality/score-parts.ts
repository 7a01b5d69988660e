import {
  calculatePerformanceScore,
  calculateRTTScore,
  qualityThresholds,
  weights,
} from '@orvelle/lib-conference/quality/call-quality-scores.ts'
import type { CallQualityDescriptor, CallQualityLevel } from '@orvelle/lib-ipc/contracts/types/call-quality.ts'
import { mapValues } from 'es-toolkit'

type PartName = 'performance' | 'avRTT' | 'avQuality' | 'capRTT' | 'capQuality'

interface Measure {
  metric: string
  description?: string
  level: CallQualityLevel
  raw?: number
  /** 0 to 100. */
  score: number
  weight: number
}

/** One of the five terms of a call's score. */
interface ScorePart extends Measure {
  /** The weighted score; absent until the part has been measured. */
  contribution?: number
}
export type ScoreParts = Record<PartName, ScorePart>

export const asPercent = (weight: number) => `${Math.round(100 * weight)}%`

export function scorePartsOf({ performance, network: { speed, quality } }: CallQualityDescriptor): ScoreParts {
  function roundTrip(metric: string, kind: 'av' | 'capturer', weight: number): Measure {
    const raw = speed.stats[kind].rtt
    return {
      metric,
      level: speed.descriptor.level,
      raw,
      score: calculateRTTScore(kind, qualityThresholds, raw),
      weight,
    }
  }
  function connection(metric: string, kind: 'av' | 'capturer', weight: number): Measure {
    const raw = quality.stats[kind].jitsiQuality
    return { metric, description: 'Jitsi Quality Score', level: quality.descriptor.level, raw, score: raw, weight }
  }

  const windowListMs = performance.stats.getWindowVisibleData?.avg15secs ?? 0
  const measures: Record<PartName, Measure> = {
    performance: {
      metric: 'Performance',
      description: '15s Moving Average of getWindowVisibleData',
      level: performance.descriptor.level,
      raw: Math.round(windowListMs),
      score: calculatePerformanceScore(performance.stats),
      weight: weights.performance,
    },
    avRTT: roundTrip('AV RTT', 'av', weights.AVRTT),
    avQuality: connection('AV Quality', 'av', weights.AVJitsiQuality),
    capRTT: roundTrip('Capturer RTT', 'capturer', weights.capRTT),
    capQuality: connection('Capturer Quality', 'capturer', weights.capJitsiQuality),
  }
  return mapValues(measures, (measure, name) =>
    name === 'performance' && windowListMs === 0
      ? measure
      : { ...measure, contribution: Math.round(measure.score * measure.weight) },
  )
}

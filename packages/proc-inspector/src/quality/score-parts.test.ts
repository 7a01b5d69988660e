import type { CallQualityDescriptor } from '@orvelle/lib-ipc/contracts/types/call-quality.ts'
import { mapValues } from 'es-toolkit'
import { expect, test } from 'vitest'
import { scorePartsOf } from './score-parts.ts'

const descriptor = { level: 'good' as const, reasons: [] }
const none = { total: 0, download: 0, upload: 0 }
const speed = { rtt: 120, bandwidth: none }
const quality = { jitsiQuality: 80, packetLoss: none }

test.each([
  [300, 20],
  [0.2, 50],
  [0, undefined],
  [undefined, undefined],
])('a window list that takes %s ms contributes %s', (avg15secs, performance) => {
  const timing = avg15secs === undefined ? undefined : { avg15secs, avg1min: 0, avg5min: 0, n: 1, avgRate: 1 }
  const call: CallQualityDescriptor = {
    overall: { level: 'good', score: 0, isBridged: true },
    network: {
      speed: { descriptor, stats: { av: speed, capturer: speed } },
      quality: { descriptor, stats: { av: quality, capturer: quality } },
    },
    performance: { descriptor, stats: { getWindowVisibleData: timing } },
  }
  const contributions = mapValues(scorePartsOf(call), ({ contribution }) => contribution)
  expect(contributions).toEqual({ performance, avRTT: 10, avQuality: 4, capRTT: 12, capQuality: 12 })
})

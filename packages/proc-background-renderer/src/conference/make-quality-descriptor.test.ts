import { qualityThresholds } from '@orvelle/lib-conference/quality/call-quality-scores.ts'
import { expect, test } from 'vitest'
import { makeQualityDescriptor, type MeasuredStatistics } from './make-quality-descriptor.ts'

const perfect: MeasuredStatistics = {
  connectionQuality: 100,
  jvbRTT: 10,
  packetLoss: { total: 0, download: 0, upload: 0 },
  bandwidth: { total: 0, download: 1000, upload: 1000 },
  transport: [{ p2p: true }],
}
const roundTrip = (jvbRTT?: number): MeasuredStatistics => ({ ...perfect, jvbRTT })
const quality = (connectionQuality: number): MeasuredStatistics => ({ ...perfect, connectionQuality })
const loss = (total: number): MeasuredStatistics => ({ ...perfect, packetLoss: { total, download: 0, upload: 0 } })

test.each([
  ['perfect', perfect, perfect, 'excellent', 100],
  ['capture round trip just below excellent', perfect, roundTrip(99), 'excellent', 100],
  ['capture round trip just below good', perfect, roundTrip(199), 'good', 92],
  ['the good bound counts for the level, not for the score', perfect, roundTrip(200), 'good', 80],
  ['capture round trip above', perfect, roundTrip(201), 'bad', 80],
  ['audio/video round trip has bounds of its own', roundTrip(299), perfect, 'good', 96],
  ['no round trip yet', roundTrip(), perfect, 'unavailable', 100],
  ['a missing round trip outranks a bad one', roundTrip(), roundTrip(900), 'unavailable', 80],
  ['loss at the excellent bound', loss(22), perfect, 'excellent', 100],
  ['loss above the excellent bound', loss(22.5), perfect, 'good', 100],
  ['loss at the good bound', perfect, loss(38), 'good', 100],
  ['loss above the good bound', perfect, loss(38.5), 'bad', 100],
  ['nothing arrives from the bridge', { ...perfect, transport: [] }, perfect, 'unavailable', 100],
  ['nothing arrives any more', { ...roundTrip(), isInterrupted: true }, perfect, 'bad', 100],
  ['poor connections', quality(0), quality(40), 'excellent', 86],
])('%s', (_name, av, capturer, level, score) => {
  const { overall } = makeQualityDescriptor(qualityThresholds, { av, capturer }, {})
  expect(overall).toEqual({ level, score: expect.closeTo(score), isBridged: false })
})

test.each([
  [249, 'excellent', 100],
  [250, 'good', 70],
  [350, 'bad', 50],
])('a machine that takes %i ms to list its windows is %s', (avg15secs, level, score) => {
  const timing = { getWindowVisibleData: { avg15secs, avg1min: 0, avg5min: 0, n: 1, avgRate: 1 } }
  const { overall, performance } = makeQualityDescriptor(qualityThresholds, { av: perfect, capturer: perfect }, timing)
  expect(performance.descriptor.level).toBe(level)
  expect(overall).toMatchObject({ level: 'excellent', score: expect.closeTo(score) })
})

test('lists each reason once, and detects when the capture conference uses the bridge', () => {
  const bad = { ...loss(50), jvbRTT: 900, transport: [{ p2p: true }, { p2p: false }] }
  const { overall, network } = makeQualityDescriptor(qualityThresholds, { av: bad, capturer: bad }, {})
  expect(overall.isBridged).toBe(true)
  expect(network.quality.descriptor).toEqual({ level: 'bad', reasons: ['Packet loss'] })
  expect(network.speed.descriptor).toEqual({ level: 'bad', reasons: ['RTT'] })
})

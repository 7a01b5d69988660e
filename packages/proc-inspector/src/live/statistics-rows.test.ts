import { expect, test } from 'vitest'
import { statisticsRows } from './statistics-rows.ts'

test('makes a row for each member and each source, and marks a missing round trip', () => {
  const local = {
    connectionQuality: 90,
    jvbRTT: 0,
    bridgeCount: 1,
    bandwidth: { total: 3, download: NaN, upload: 2 },
    bitrate: { download: 30, upload: 40 },
    packetLoss: { total: 5, download: 5, upload: 0 },
    transport: [],
    framerate: { A: { s1: 30, s2: 15 }, B: { s3: 5 } },
  }
  expect(statisticsRows(local, { bob: { connectionQuality: 70 } })).toEqual({
    connections: [
      ['me', 90, 0, 1, ' / 2', '30 / 40', 5],
      ['bob', 70, 'MISS', 'N/A', 'N/A', undefined, undefined],
    ],
    transports: [],
    framerates: [
      ['A', 's1', 30],
      ['A', 's2', 15],
      ['B', 's3', 5],
    ],
  })
})

import { expect, test } from 'vitest'
import { styleForAverages } from './style-for-averages.ts'

test.each([
  [100, 80, 2, 'hsl(0, 100%, 92%)'],
  [100, 80, 30, 'hsl(0, 100%, 97%)'],
  [100, 80, 55, 'hsl(0, 100%, 100%)'],
  [100, 80, 61, undefined],
  [0, 50, 2, 'hsl(100, 100%, 60%)'],
  [10, 12, 2, undefined],
  [100, 95, 2, undefined],
])('averages of %d and %d ms, changed %d s ago, give %s', (ma1, ma2, ageSeconds, colour) => {
  expect(styleForAverages({ ma1, ma2, lastChanged: 0 }, ageSeconds * 1000)?.background).toBe(colour)
})

import { expect, test } from 'vitest'
import { centredBeside, pushedOff } from './centred.ts'

const size = { width: 800, height: 600 }
const area = { x: 1000, y: 0, width: 2000, height: 1000 }

test.each([
  ['out of the way', 2500, 1600],
  ['on the right', 2000, 1100],
  ['on the left', 1100, 2050],
  ['in the middle, with too little space beside it', 1600, 1000],
])('with the other window %s', (_place, otherX, x) => {
  expect(centredBeside(size, area, { x: otherX, y: 50, width: 800, height: 500 })).toEqual({ x, y: 200, ...size })
})

test.each([
  ['on the right', { x: 1600, width: 1000 }, 1750],
  ['at the edge, which ends the move', { x: 1600, width: 1300 }, 1700],
  ['on the left', { x: 1200, width: 200 }, 1050],
  ['out of the way', { x: 1800, width: 100 }, 1800],
])('a window %s is pushed off the other one', (_place, window, x) => {
  const other = { x: 1250, y: 0, width: 500, height: 600 }
  expect(pushedOff({ ...window, y: 50, height: 100 }, other, area).x).toBe(x)
})

import { expect, test } from 'vitest'
import { centredBeside } from './centred.ts'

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

import { expect, test } from 'vitest'
import { fitInside } from './fit-inside.ts'

test.each([
  ['bars above and below', { width: 800, height: 800 }, { x: 10, y: 220, width: 800, height: 400 }],
  ['bars beside', { width: 1000, height: 300 }, { x: 210, y: 20, width: 600, height: 300 }],
  ['none for a pixel of rounding, which would blur the picture', { width: 801, height: 400 }, { x: 10, y: 20 }],
])('a picture keeps its shape in an area of another: %s', (_name, size, expected) => {
  expect(fitInside({ x: 10, y: 20, ...size }, 2)).toEqual({ ...size, ...expected })
})

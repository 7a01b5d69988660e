import { expect, test } from 'vitest'
import { withSize } from './window-geometry.ts'

const workArea = { x: 100, y: 0, width: 1000, height: 700 }

test.each([
  ['moves left when it would reach beyond the right edge', { x: 790, width: 300 }, 350, { x: 750, width: 350 }],
  ['stays where it fits', { x: 300, width: 300 }, 350.4, { x: 300, width: 350 }],
  ['comes in from beyond the left edge', { x: 60, width: 300 }, 350, { x: 100, width: 350 }],
])('a window that gets a new size %s', (_, { x, width }, newWidth, expected) => {
  const window = { x, y: 650, width, height: 100 }
  expect(withSize(window, { width: newWidth, height: 120 }, workArea)).toEqual({ ...expected, y: 650, height: 120 })
})

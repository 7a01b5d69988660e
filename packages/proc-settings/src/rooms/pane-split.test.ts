import { expect, test } from 'vitest'
import { splitAt } from './pane-split.ts'

test.each([
  [300, 500, 300],
  [-20, 500, 91],
  [499, 500, 405],
  [100, 150, 55],
])('a border dragged to %d of %d px ends up at %d', (y, height, upperPx) => {
  const [upper, lower] = splitAt(y, height)
  expect((upper / 100) * height).toBeCloseTo(upperPx)
  expect(upper + lower).toBeCloseTo(100)
})

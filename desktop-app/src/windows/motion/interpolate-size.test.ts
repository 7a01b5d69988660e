import { expect, test } from 'vitest'
import { interpolateSize } from './interpolate-size.ts'

test.each([
  [96, { width: 300, height: 512 }],
  [208, { width: 300, height: 577 }],
  [400, { width: 300, height: 600 }],
])('a window that grows from 400 to 600 in 400 ms has, at %d ms, the size %o', (elapsedMs, size) => {
  expect(interpolateSize({ width: 300, height: 400 }, { width: 300, height: 600 }, elapsedMs / 400)).toEqual(size)
})

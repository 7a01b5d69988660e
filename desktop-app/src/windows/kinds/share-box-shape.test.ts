import { mapValues } from 'es-toolkit'
import { expect, test } from 'vitest'
import { shareBoxShape } from './share-box-shape.ts'

test('the share box is a title strip, a close button and four edges around a hole', () => {
  const shape = [
    { x: 0, y: 4, width: 260, height: 26 },
    { x: 260, y: 4, width: 40, height: 26 },
    { x: 0, y: 0, width: 300, height: 4 },
    { x: 0, y: 146, width: 300, height: 4 },
    { x: 0, y: 0, width: 4, height: 146 },
    { x: 296, y: 0, width: 4, height: 146 },
  ]
  expect(shareBoxShape({ width: 300, height: 150 }, 1)).toEqual(shape)
  const doubled = shape.map((part) => mapValues(part, (pixels) => 2 * pixels))
  expect(shareBoxShape({ width: 600, height: 300 }, 2)).toEqual(doubled)
})

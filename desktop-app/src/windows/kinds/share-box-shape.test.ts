import { expect, test } from 'vitest'
import { shareBoxShape } from './share-box-shape.ts'

test('the share box is a title strip, a close button and four edges around a hole', () => {
  expect(shareBoxShape({ width: 300, height: 150 })).toEqual([
    { x: 0, y: 4, width: 260, height: 26 },
    { x: 260, y: 4, width: 40, height: 26 },
    { x: 0, y: 0, width: 300, height: 4 },
    { x: 0, y: 146, width: 300, height: 4 },
    { x: 0, y: 0, width: 4, height: 146 },
    { x: 296, y: 0, width: 4, height: 146 },
  ])
})

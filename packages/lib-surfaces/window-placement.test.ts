import { expect, test } from 'vitest'
import { innerArea } from './pair-window-frame.ts'
import { type PlacementRules, WindowPlacement } from './window-placement.ts'

const display = { workArea: { x: 100, y: 50, width: 1000, height: 800 }, scaleFactor: 1 }
const placement = (rules?: Partial<PlacementRules>) =>
  new WindowPlacement(display, {
    aspectRatio: 2,
    frame: { width: 10, height: 45 },
    minSize: { width: 300, height: 100 },
    maxInitialSize: { width: 900, height: 720 },
    position: () => ({ x: 10, y: 10 }),
    ...rules,
  })

test.each([
  ['at its own size', { width: 600, height: 300 }, {}, { x: 110, y: 60, width: 610, height: 345 }],
  ['no smaller than the minimum', { width: 60, height: 30 }, {}, { x: 110, y: 60, width: 300, height: 190 }],
  ['no larger than allowed', { width: 6000, height: 3000 }, {}, { x: 110, y: 60, width: 900, height: 490 }],
  [
    'no larger than allowed even if it is very tall',
    { width: 200, height: 500 },
    { aspectRatio: 0.4 },
    { x: 110, y: 60, width: 280, height: 720 },
  ],
])('a window opens %s', (_name, remoteSize, rules, expected) => {
  expect(placement(rules).getInitialBounds(remoteSize)).toEqual(expected)
})

test('bounds shrink to the aspect ratio and move into the work area', () => {
  const bounds = placement().constrainBounds({ x: 900, y: -20, width: 600, height: 600 })
  expect(bounds).toEqual({ x: 500, y: 50, width: 600, height: 340 })
})

test('the frame of a pair window grows with the scale', () => {
  const bounds = { x: 100, y: 100, width: 810, height: 495 }
  expect(innerArea(bounds, 1)).toEqual({ x: 105, y: 140, width: 800, height: 450 })
  expect(innerArea(bounds, 2)).toEqual({ x: 110, y: 180, width: 790, height: 405 })
})

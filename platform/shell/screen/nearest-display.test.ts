import { expect, test } from 'vitest'
import { matchingDisplay, nearestDisplay } from './nearest-display.ts'

const left = { bounds: { x: 0, y: 0, width: 1600, height: 900 } }
const right = { bounds: { x: 1600, y: 100, width: 1000, height: 800 } }
const displays = [left, right]

test.each([
  ['inside', { x: 1599, y: 450 }, left],
  ['on the border, which belongs to the next one', { x: 1600, y: 450 }, right],
  ['above a display that begins lower', { x: 1700, y: 20 }, right],
  ['far away', { x: -5000, y: 90_000 }, left],
])('finds the display of a point %s', (_, point, display) => {
  expect(nearestDisplay(point, displays)).toBe(display)
})

test.each([
  ['over both, mostly on the right', { x: 1500, y: 200, width: 400, height: 300 }, right],
  ['over both, mostly on the left', { x: 1300, y: 200, width: 400, height: 300 }, left],
  ['off every display', { x: 3000, y: 200, width: 400, height: 300 }, right],
])('finds the display of a window %s', (_, area, display) => {
  expect(matchingDisplay(area, displays)).toBe(display)
})

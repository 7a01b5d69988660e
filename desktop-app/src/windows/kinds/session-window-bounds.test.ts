import { expect, test } from 'vitest'
import { asFractionsOf, isWorthRemembering } from './session-window-bounds.ts'

test.each([
  [300, 100, 1, false],
  [304, 101, 1, false],
  [305, 100, 1, true],
  [300, 102, 1, true],
  [456, 152, 1.5, false],
])('a session window of %d × %d at zoom %d is remembered: %s', (width, height, zoom, expected) => {
  expect(isWorthRemembering({ x: 0, y: 0, width, height }, zoom)).toBe(expected)
})

test('bounds are saved as fractions of the display, in a fixed order', () => {
  const secondDisplay = { x: 2000, y: 0, width: 2000, height: 1000 }
  const fractions = asFractionsOf(secondDisplay, { x: 2100, y: 250, width: 500, height: 500 })
  expect(JSON.stringify(fractions)).toBe('{"x":0.05,"y":0.25,"width":0.25,"height":0.5}')
})

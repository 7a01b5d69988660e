import { expect, test } from 'vitest'
import { topmostEntryAt } from './hit-test.ts'
import { denormalizePoint } from './points.ts'
import { clampIntoArea, containsPoint, overlapFraction, pointInRect, relativeToAbsoluteRect } from './rectangles.ts'

const rect = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const area = rect(100, 50, 1000, 500)

test('the far corner of a surface is inside for the hit test and outside for pixels', () => {
  const surface = rect(0, 0, 400, 300)
  const corner = denormalizePoint({ x: 1, y: 1 }, surface)
  expect([pointInRect(surface, corner), containsPoint(surface, corner)]).toEqual([true, false])
})

test.for([
  ['inside', rect(200, 100, 10, 10), 1],
  ['half out', rect(90, 100, 20, 10), 0.5],
  ['touching an edge', rect(1100, 100, 10, 10), 0],
  ['without an area', rect(200, 100, 0, 10), 0],
] as const)('overlap of a rectangle %s', ([, inner, fraction]) => {
  expect(overlapFraction(inner, area)).toBe(fraction)
})

test.for([
  ['too large', rect(0, 0, 2000, 2000), area],
  ['too small', rect(200, 100, 5, 5), rect(200, 100, 10, 10)],
  ['over the lower right corner', rect(1050, 500, 100, 100), rect(1000, 450, 100, 100)],
] as const)('clamps a rectangle that is %s into the area', ([, given, clamped]) => {
  expect(clampIntoArea(given, area)).toEqual(clamped)
})

test('fractions become a rectangle in the area, and the lower limit wins', () => {
  const limits = { minWidth: 400, maxWidth: 300, minHeight: 10, maxHeight: 200 }
  expect(relativeToAbsoluteRect(rect(0.9, 0.101, 0.1, 0.9), area, limits)).toEqual(rect(700, 100, 400, 200))
})

test('the hit test finds the frontmost entry that can be seen', () => {
  const seen = { hidden: false, bounds: area }
  const entries = [
    { ...seen, order: 5 },
    { ...seen, order: 4 },
    { ...seen, order: 3, bounds: undefined },
    { ...seen, order: 2, hidden: true },
  ]
  expect(topmostEntryAt(entries, { x: 100, y: 50 })?.order).toBe(4)
  expect(topmostEntryAt(entries, { x: 99, y: 50 })).toBeUndefined()
})

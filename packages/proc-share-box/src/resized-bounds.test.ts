import { expect, test } from 'vitest'
import { resizedBounds } from './resized-bounds.ts'

test.for([
  ['right', [30, 99], [100, 100, 430, 300]],
  ['ne', [30, -20], [100, 80, 430, 320]],
  ['sw', [-30, 20], [70, 100, 430, 320]],
  ['nw', [900, 900], [300, 250, 200, 150]],
  ['se', [-900, -900], [100, 100, 200, 150]],
  ['se', [-900, -900], [100, 100, 300, 225], 1.5],
] as const)('dragging %s by %j', ([edge, [dx, dy], [x, y, width, height], zoom = 1]) => {
  const start = { x: 100, y: 100, width: 400, height: 300 }
  expect(resizedBounds(start, edge, { x: dx, y: dy }, zoom)).toEqual({ x, y, width, height })
})

import { expect, test } from 'vitest'
import { compareDisplays, type DisplayFacts, classifyDisplayChange } from './display-change.ts'

const bounds = { x: 0, y: 0, width: 1920, height: 1080 }
const workArea = { ...bounds, height: 1040 }
const display: DisplayFacts = { id: 1, bounds, workArea, rotation: 0 }
const scales: Record<number, number> = { 1: 1, 2: 1, 3: 1.5 }

test.each<[change: Partial<DisplayFacts>, isChanged: boolean, lastFinding: string | undefined]>([
  [{}, false, undefined],
  [{ id: 2 }, false, undefined],
  [{ bounds: { ...bounds, x: 1 }, rotation: 90 }, true, 'display.bounds changed'],
  [
    { workArea: { ...workArea, height: 1045, y: -5 } },
    false,
    'workArea change does not exceed allowed tolerance, ignoring',
  ],
  [{ workArea: { ...workArea, x: 6, width: 1900 } }, true, 'workArea.x exceeds tolerance'],
  [{ workArea: { ...workArea, height: 1000, width: 1900 } }, true, 'workArea.height exceeds tolerance'],
  [{ workArea: { ...workArea, x: 5 }, rotation: 90 }, true, 'display.rotation changed'],
  [{ id: 3 }, true, 'display.scaleFactor changed'],
])('a display with %j counts as changed: %s', (change, isChanged, lastFinding) => {
  const comparison = compareDisplays(display, { ...display, ...change }, (id) => scales[id]!)
  expect(comparison.isChanged).toBe(isChanged)
  expect(comparison.findings.at(-1)).toBe(lastFinding)
})

test.each([
  [null, [display], 'no-display-yet'],
  [display, [display], 'unmodified'],
  [display, [{ ...display, rotation: 90 }], 'modified'],
  [display, [{ ...display, id: 2 }], 'same-under-new-id'],
  [display, [{ ...display, id: 2, rotation: 90 }], 'removed'],
  [
    display,
    [
      { ...display, id: 2 },
      { ...display, id: 3 },
    ],
    'removed',
  ],
  [display, [], 'removed'],
])('with %j as the current display, %j means: %s', (current, present, verdict) => {
  expect(classifyDisplayChange(current, present, (before, after) => before.rotation !== after.rotation)).toBe(verdict)
})

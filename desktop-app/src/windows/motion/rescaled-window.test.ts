import { expect, test } from 'vitest'
import { rescaledWindow } from './rescaled-window.ts'

const at = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const unlimited = { minimum: [0, 0], maximum: [0, 0] }
const limited = { minimum: [300, 200], maximum: [320, 600] }

test.each([
  ['keeps its top left corner', 100, 150, 'top-left', at(100, 100, 300, 200), at(100, 100, 450, 300)],
  ['goes back to its old size', 150, 100, 'top-left', at(100, 100, 450, 300), at(100, 100, 300, 200)],
  ['grows about its centre', 100, 150, 'center', at(100, 100, 300, 200), at(25, 50, 450, 300)],
  ['has whole sides', 100, 125, 'top-left', at(0, 0, 333, 200), at(0, 0, 416, 250)],
] as const)('a window that moves to another scale %s', (_, from, to, align, bounds, expected) => {
  expect(rescaledWindow({ bounds, ...unlimited }, { from, to }, align)).toEqual({ bounds: expected, ...unlimited })
})

test.each([
  [150, { minimum: [450, 300], maximum: [480, 900] }],
  [110, { minimum: [330, 220], maximum: [352, 660] }],
  [133, { minimum: [399, 266], maximum: [426, 798] }],
])('size limits follow to %d %%, rounded up', (to, expected) => {
  const { minimum, maximum } = rescaledWindow({ bounds: at(0, 0, 300, 200), ...limited }, { from: 100, to }, 'top-left')
  expect({ minimum, maximum }).toEqual(expected)
})

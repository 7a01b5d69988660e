import { expect, test } from 'vitest'
import { sizeOfView } from './view-size.ts'

test.each([
  ['OrvelleList', 1, 450, 320, 540],
  ['OrvelleList', 1, 700, 320, 700],
  ['OrvelleList', 1.25, 563, 400, 675],
  ['EditChannel', 1.5, 700, 480, 675],
  ['WhatsNew', 1, 540, 796, 450],
] as const)('%s at zoom %d, from a height of %d: %d by %d', (view, zoom, currentHeight, width, height) => {
  expect(sizeOfView(view, zoom, currentHeight)).toEqual({ width, height })
})

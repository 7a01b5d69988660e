import { expect, test } from 'vitest'
import { croppedPixels, moveHandle, sizeWithin } from './crop.ts'

const size = (width: number, height: number) => ({ width, height })
const box = (x: number, y: number, width: number, height: number) => ({ x, y, width, height })
const area = size(400, 360)

test.each([
  [size(2400, 1800), size(1200, 900)],
  [size(1800, 2400), size(900, 1200)],
  [size(1200, 30), size(1200, 30)],
  [size(9000, 1), size(1200, 1)],
])('a picture of %o fits into 1200 pixels as %o', (original, fitted) => {
  expect(sizeWithin(1200, original)).toEqual(fitted)
})

test.each([
  ['topLeft', 10, 20, box(110, 70, 190, 180)],
  ['topRight', 10, 20, box(100, 70, 210, 180)],
  ['bottomLeft', 10, 20, box(110, 50, 190, 220)],
  ['bottomRight', 500, -500, box(100, 50, 300, 0)],
  ['topLeft', -150, 0, box(0, 50, 350, 200)],
] as const)('%s moves by %i, %i', (handle, x, y, moved) => {
  expect(moveHandle(box(100, 50, 200, 200), handle, { x, y }, area)).toEqual(moved)
})

test.each([
  ['the whole area', box(0, 0, 400, 360), size(1200, 900), box(100, 0, 1000, 900)],
  ['a part', box(100, 50, 200, 200), size(1200, 900), box(350, 125, 500, 500)],
  ['a part that is rounded up twice', box(1, 1, 399, 359), size(200, 180), box(1, 1, 199, 179)],
  ['less than a pixel', box(10, 10, 4, 200), size(40, 36), null],
])('the pixels of %s', (_name, mask, picture, pixels) => {
  expect(croppedPixels(mask, area, picture)).toEqual(pixels)
})

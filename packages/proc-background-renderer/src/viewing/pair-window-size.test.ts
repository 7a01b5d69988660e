import { expect, test } from 'vitest'
import { followRemoteSize, maximizedBounds, pairWindowPlacement, userScaleOf } from './pair-window-size.ts'

const display = { workArea: { x: 0, y: 0, width: 1920, height: 1040 }, scaleFactor: 1 }
const size = (width: number, height: number) => ({ width, height })
const opened = (remote = size(1600, 900)) => pairWindowPlacement(display, remote).getInitialBounds(remote)

test('a large window opens at nine tenths of the work area and maximises into all of it', () => {
  expect(opened()).toEqual({ x: 10, y: 10, width: 1594, height: 936 })
  expect(pairWindowPlacement(display, size(1600, 900)).getMinSize()).toEqual(size(500, 320))
  expect(maximizedBounds(display, size(1600, 900), opened())).toEqual({ x: 10, y: 1, width: 1778, height: 1039 })
})

test('on a scaled display picture and frame grow alike', () => {
  const scaled = pairWindowPlacement({ ...display, scaleFactor: 2 }, size(600, 300))
  expect(scaled.getInitialBounds(size(600, 300))).toEqual({ x: 20, y: 20, width: 1220, height: 690 })
})

test.each([
  ['an unchanged size', size(1600, 900), size(1600, 900), size(1594, 936)],
  ['a narrower window', size(1600, 900), size(800, 900), size(802, 936)],
  ['a window lower than the old minimum', size(500, 450), size(500, 150), size(510, 195)],
  ['a window that outgrows the work area', size(800, 400), size(3000, 1000), size(1918, 681)],
])('the pair window follows %s', (_name, shownSize, remoteSize, expected) => {
  const bounds = opened(shownSize)
  const userScale = userScaleOf(bounds, 1, shownSize)
  const followed = followRemoteSize(display, remoteSize, { bounds, shownSize, userScale })
  expect(followed.bounds).toEqual({ x: 10, y: 10, ...expected })

  const scaleAfter = userScaleOf(followed.bounds, 1, followed.shownSize)
  expect(followRemoteSize(display, remoteSize, { ...followed, userScale: scaleAfter })).toEqual(followed)
})

test('a pair window is as large as before when the shared window has grown and shrunk again', () => {
  const [low, high] = [size(1600, 900), size(1600, 1100)]
  let followed = { bounds: opened(low), shownSize: low }
  for (const remoteSize of [high, low]) {
    const userScale = userScaleOf(followed.bounds, 1, followed.shownSize)
    followed = followRemoteSize(display, remoteSize, { ...followed, userScale })
  }
  expect(followed.bounds).toEqual(opened(low))
})

import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { expect, test } from 'vitest'
import { PairWindowPlaces } from './pair-window-places.ts'
import { pairWindowPlacement } from './pair-window-size.ts'

const display = { workArea: { x: 0, y: 0, width: 2000, height: 1000 }, scaleFactor: 1 }

test.for([
  ['at the upper left', { x: 1100, y: 50, width: 800, height: 500 }, '10,10 50,50'],
  ['at the lower left, below the session window', { x: 500, y: 50, width: 800, height: 500 }, '10,590 50,550'],
  ['at the upper right, beside it', { x: 50, y: 400, width: 800, height: 500 }, '1290,10 1250,50'],
  ['at the upper left where no corner is free', { x: 700, y: 350, width: 600, height: 300 }, '10,10 50,50'],
  ['below the toast that announces them', { x: 1100, y: 50, width: 800, height: 500 }, '10,69 50,109', 800],
] as const)('pair windows open %s', async ([, sessionWindow, expected, width = 700]) => {
  const places = new PairWindowPlaces(
    () => [],
    async () => sessionWindow,
  )
  const wanted: Bounds = { x: 10, y: 10, width, height: 400 }
  const placement = pairWindowPlacement(display, { width, height: 400 })
  const taken = [await places.take(wanted, display, placement), await places.take(wanted, display, placement)]
  expect(taken.map(({ bounds }) => `${bounds.x},${bounds.y}`).join(' ')).toBe(expected)
})

const small = { workArea: { x: 0, y: 0, width: 1366, height: 768 }, scaleFactor: 1 }

test('of many windows that move aside to the left none gets larger', async () => {
  const placement = pairWindowPlacement(small, { width: 1000, height: 200 })
  const places = new PairWindowPlaces(
    () => [],
    async () => ({ x: 0, y: 0, width: 300, height: 768 }),
  )
  const wanted = placement.getInitialBounds({ width: 1000, height: 200 })
  for (let count = 0; count < 12; count++) {
    expect((await places.take(wanted, small, placement)).bounds.width).toBeLessThanOrEqual(wanted.width)
  }
})

test('a window that has moved aside gets smaller in place of hanging over the edge of a small screen', async () => {
  const placement = pairWindowPlacement(small, { width: 1040, height: 740 })
  const places = new PairWindowPlaces(
    () => [],
    async () => null,
  )
  const take = () => places.take(placement.getInitialBounds({ width: 1040, height: 740 }), small, placement)
  const [first, second] = [(await take()).bounds, (await take()).bounds]
  expect(second.y).toBeGreaterThan(first.y + 30)
  expect(second.height).toBeLessThan(first.height)
  expect(second.y + second.height).toBeLessThanOrEqual(768)
})

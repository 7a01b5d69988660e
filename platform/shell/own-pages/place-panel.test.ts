import { expect, test } from 'vitest'
import { placePanel } from './place-panel.ts'

const area = { x: 0, y: 30, width: 1000, height: 570 }
const size = { width: 200, height: 300 }
const point = (x: number, y: number) => ({ x, y, width: 0, height: 0 })
const entry = (x: number, y: number) => ({ x, y, width: 150, height: 28 })

test.each([
  ['opens right of and below the point', point(100, 100), { x: 100, y: 100 }],
  ['opens left of and above a point in the lower right corner', point(990, 590), { x: 790, y: 290 }],
  ['moves up where neither side has room', point(100, 320), { x: 100, y: 300 }],
  ['stays below a panel at the upper edge', point(100, 5), { x: 100, y: 30 }],
  ['opens a submenu right of its entry', entry(100, 100), { x: 250, y: 100 }],
  ['opens a submenu on the left where the right has no room', entry(700, 100), { x: 500, y: 100 }],
  ['moves a low submenu up just as far as needed', entry(100, 500), { x: 250, y: 300 }],
])('%s', (_, anchor, place) => {
  expect(placePanel(anchor, size, area)).toEqual(place)
})

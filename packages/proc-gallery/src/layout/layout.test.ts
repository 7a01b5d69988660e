import { expect, test } from 'vitest'
import { bestFit } from './tile-fit.ts'
import { userCountClasses } from './user-count-classes.ts'
import { placeViewMenu } from './view-menu.ts'
import { minimumSizeAt, neighbouringView, viewOf } from './views.ts'

test.each([
  [300, 200, 1, 'cols', 1],
  [772, 300, 1, 'rows', 1],
  [772, 300, 3, 'rows', 2],
  [772, 300, 4, 'cols', 3],
  [500, 600, 3, 'rows', 3],
  [700, 400, 7, 'rows', 3],
  [140, 900, 12, 'cols', 1],
  [0, 0, 5, 'cols', 3],
  [150, 30, 400, 'cols', 1],
])('a grid of %d × %d fits %d tiles by %s %d', (width, height, tiles, by, count) => {
  expect(bestFit({ width, height }, tiles)).toEqual({ by, count })
})

test.each([
  [304, 101, 'compact', 'vertical', 'horizontal'],
  [348, 900, 'compact', 'vertical', 'horizontal'],
  [349, 274, 'horizontal', 'compact', 'gallery'],
  [349, 275, 'vertical', 'gallery', 'compact'],
  [699, 900, 'vertical', 'gallery', 'compact'],
  [700, 275, 'gallery', 'horizontal', 'vertical'],
])('a window of %d × %d is %s, before %s and after %s', (width, height, ...views) => {
  const size = { width, height }
  expect([viewOf(size), neighbouringView(size, 1), neighbouringView(size, -1)]).toEqual(views)
})

test.each([
  [300, 200, 492, 292],
  [600, 200, 492, 136],
  [300, 400, 172, 292],
  [492, 292, 172, 136],
])('a window of %d × %d may shrink to %d × %d', (width, height, minWidth, minHeight) => {
  expect(minimumSizeAt({ width, height })).toEqual({ width: minWidth, height: minHeight })
})

test.each([
  [1, 'one-user'],
  [2, 'two-users'],
  [3, 'two-column-last-row-one-user'],
  [4, 'four-or-more-users three-column-last-row-one-user'],
  [
    11,
    'four-or-more-users two-column-last-row-one-user three-column-last-row-two-users four-column-last-row-three-users',
  ],
])('%d users give the classes %s', (count, classes) => {
  expect(userCountClasses(count).join(' ')).toBe(classes)
})

test.each([
  [400, 388, 288, 100],
  [101, 80, 0, 100],
  [100, 80, 16, 36],
])(
  'in a window %d wide, under a button that ends at %d, the view menu is at %d and %d wide',
  (window, right, left, width) => {
    expect(placeViewMenu({ right, bottom: 30 }, window)).toEqual({ location: { left, top: 30 }, width })
  },
)

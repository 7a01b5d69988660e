// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { desktop, display } from '../testing/fake-desktop.ts'
import { displayIdKey, ScreenBounds } from './screen-bounds.ts'

test.each([
  ['within a display', 1400, 2],
  ['over the outer edge', -100, 1],
  ['on two displays', 1200, 3],
])('follows a Main Menu that is %s', async (_title, x, displayId) => {
  desktop.displays = [display(1, 0), display(2, 1280), display(3, 2560)]
  const screenBounds = await ScreenBounds.forDisplay(display(9, 0))
  await screenBounds.configureForMainMenu(1, { x, y: 0, width: 320, height: 450 })
  expect([desktop.currentDisplayId, localStorage.getItem(displayIdKey)]).toEqual([displayId, String(displayId)])
})

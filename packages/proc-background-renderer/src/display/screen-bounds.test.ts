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

test('our windows stay in their half on every display, which is still shared as a whole', async () => {
  const second = display(2, 1280)
  desktop.displays = [display(1, 0), second]
  const screenBounds = await ScreenBounds.forDisplay(display(1, 0), 'right')
  expect(screenBounds.display.workArea).toMatchObject({ x: 640, width: 640 })
  await screenBounds.configureForMainMenu(1, { x: 2000, y: 0, width: 320, height: 450 })
  expect(screenBounds.display).toEqual({ ...second, workArea: { ...second.workArea, x: 1920, width: 640 } })
  expect(desktop.displays.map((each) => screenBounds.isOn(each))).toEqual([false, true])
})

test('the scale and the id of our display can change at any time', async () => {
  const screenBounds = await ScreenBounds.forDisplay(display(1, 0))
  desktop.screenEvents.emit('display-changed', null, [display(2, 1280), { ...display(1, 0), scaleFactor: 2 }])
  await expect.poll(() => screenBounds.display.scaleFactor).toBe(2)
  desktop.screenEvents.emit('display-changed', null, [display(5, 0)]) // The monitor is in another socket.
  await expect.poll(() => screenBounds.display.displayId).toBe(5)
})

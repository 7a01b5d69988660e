// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { desktop, display } from '../testing/fake-desktop.ts'
import { SharingNotificationController } from './sharing-notification-controller.ts'

const popoverBoundsInfo = {
  absoluteValues: { windowLeft: 130, windowTop: 15 },
  unscaledValues: {
    button: { left: 457, width: 46, bottom: 40 },
    popover: { offsetX: 20, offsetY: 4, width: 170, height: 123 },
  },
}

let toast: SharingNotificationController

/** Lets the time pass and the messages arrive, then counts the windows. */
async function windowsAfter(ms: number): Promise<number> {
  vi.advanceTimersByTime(ms)
  for (let turn = 0; turn < 20; turn++) await new Promise(setImmediate)
  return desktop.kinds.length
}

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
  toast = new SharingNotificationController({ display: display(1, 0), getZoomFactor: async () => 2 })
  await Promise.all([toast.openSharingNotification(), toast.openSharingNotification()])
})
afterEach(() => void vi.useRealTimers())

test('the toast and its menu stay while the pointer is on either, and close together', async () => {
  toast.onUserEnteredNotification()
  await toast.openSharingNotificationPopover({ popoverBoundsInfo })
  expect([...desktop.windows.values()].map(({ options }) => options.bounds)).toEqual([
    { x: 130, y: 15, width: 1020, height: 108 },
    { x: 1050, y: 103, width: 340, height: 246 },
  ])

  toast.onUserExitedNotification()
  toast.onUserEnteredPopover()
  expect(await windowsAfter(60_000)).toBe(2)
  toast.onUserExitedPopover()
  expect(await windowsAfter(1999)).toBe(2)
  expect(await windowsAfter(1)).toBe(0)
})

test('a toast that is still closing takes no time from the next one', async () => {
  toast.onUserEnteredNotification()
  await toast.openSharingNotificationPopover({ popoverBoundsInfo })
  toast.closeNotification()
  toast.onUserExitedNotification()
  await toast.openSharingNotification()
  expect(await windowsAfter(0)).toBe(1)

  expect(await windowsAfter(5999)).toBe(1)
  expect(await windowsAfter(1)).toBe(0)
})

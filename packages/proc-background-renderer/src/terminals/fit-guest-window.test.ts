// @vitest-environment jsdom
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { expect, test } from 'vitest'
import { desktop, display } from '../testing/fake-desktop.ts'
import type { PairWindow } from '../viewing/pair-window.ts'
import { guestWindowFitter } from './fit-guest-window.ts'

function openWindow() {
  desktop.displays = [display(1, 0, 1366, 768)]
  const window = {
    ids: { bwId: 1, wcId: 1 },
    bounds: { x: 100, y: 100, width: 816, height: 438 },
    readBounds: async () => window.bounds,
    setBounds: async (bounds: Bounds) => void (window.bounds = bounds),
  }
  return { window, fit: guestWindowFitter(window as unknown as PairWindow, { width: 800, height: 400 }) }
}

test("a guest's window follows the host's terminal and back, but not over the whole screen", async () => {
  const { window, fit } = openWindow()
  const widths = []
  for (const width of [900, 1900, 800]) {
    await fit({ width, height: width / 2 })
    widths.push(window.bounds.width)
  }
  expect(widths).toEqual([916, expect.any(Number), 816])
  expect(widths[1]).toBeLessThan(0.9 * 1366)

  window.bounds = { ...window.bounds, width: 616, height: 338 } // by the guest
  await fit({ width: 1000, height: 500 })
  expect(window.bounds.width).toBe(766)
})

test('a window that was in full screen while the terminal grew comes back at its scale', async () => {
  const { window, fit } = openWindow()
  const before = window.bounds
  const fullScreen = (window.bounds = { x: 0, y: 0, width: 1366, height: 768 })
  await fit({ width: 900, height: 450 })
  expect(window.bounds).toBe(fullScreen)
  window.bounds = before
  await fit({ width: 900, height: 450 })
  expect(window.bounds.width).toBe(916)
})

test('a busy window manager does not change the scale of the terminal', async () => {
  const { window, fit } = openWindow()
  let wanted = window.bounds
  window.setBounds = async (bounds) => void (wanted = bounds)
  for (const width of [900, 800]) await fit({ width, height: width / 2 })
  expect(wanted.width).toBe(816)
})

import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { WindowFades } from './window-fades.ts'

/** Has only the members that a fade uses. */
function fakeWindow(state = { isVisible: true, isMinimized: false, opacity: 1 }) {
  const window = {
    isDestroyed: () => false,
    isVisible: () => state.isVisible,
    isMinimized: () => state.isMinimized,
    getOpacity: () => state.opacity,
    setOpacity: (opacity: number) => (state.opacity = opacity),
    showInactive: () => (state.isVisible = true),
    hide: () => (state.isVisible = false),
    restore: () => (state.isMinimized = false),
  }
  return { state, window: window as unknown as BrowserWindow }
}

const fades = new WindowFades()
beforeEach(() => void vi.useFakeTimers())

test('a fade-out resolves when the window is hidden', async () => {
  const { state, window } = fakeWindow()
  const fadeOut = fades.fadeOut(window, 175)
  expect(state).toMatchObject({ isVisible: true, opacity: expect.closeTo(0.988, 3) })
  await vi.advanceTimersByTimeAsync(9 * 16)
  await fadeOut
  expect(state).toMatchObject({ isVisible: false, opacity: 0 })
})

test('a fade-in cancels a running fade-out', async () => {
  const { state, window } = fakeWindow()
  const fadeOut = fades.fadeOut(window, 175)
  await vi.advanceTimersByTimeAsync(50)
  fades.fadeIn(window, 175)
  await fadeOut
  await vi.runAllTimersAsync()
  expect(state).toMatchObject({ isVisible: true, opacity: 1 })
})

test('a fade-in restores a minimised window at once', () => {
  const { state, window } = fakeWindow({ isVisible: false, isMinimized: true, opacity: 1 })
  fades.fadeIn(window, 175)
  expect(state).toEqual({ isVisible: false, isMinimized: false, opacity: 1 })
})

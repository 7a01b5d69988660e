import { EventEmitter } from 'node:events'
import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { expect, test } from 'vitest'
import { WindowZoomTracker } from './window-zoom-tracker.ts'

function trackedWindow(options = {}) {
  const state = { bounds: { x: 0, y: 0, width: 300, height: 200 }, zoom: 1, isVisible: false }
  const window = Object.assign(new EventEmitter(), {
    webContents: { isDestroyed: () => false, setZoomFactor: (zoom: number) => (state.zoom = zoom) },
    isDestroyed: () => false,
    isVisible: () => state.isVisible,
    getMediaSourceId: () => 'window:77:0',
    getBounds: () => state.bounds,
    setBounds: (bounds: typeof state.bounds) => (state.bounds = bounds),
    getMinimumSize: () => [0, 0],
    getMaximumSize: () => [0, 0],
    setMinimumSize: () => undefined,
    setMaximumSize: () => undefined,
  })
  const display = { scale: 100 as number | undefined }
  const scales = { getDisplayScaleFactorForWindow: (id: number) => (id === 77 ? display.scale : undefined) }
  const zooms: number[] = []
  const tracker = new WindowZoomTracker(window as unknown as BrowserWindow, options, scales, (zoom) => zooms.push(zoom))
  return { state, window, display, tracker, zooms }
}

test('a window that is moved to a display with another scale is rescaled', () => {
  const { state, window, display, zooms } = trackedWindow()
  window.emit('moved')
  expect(zooms).toEqual([])
  display.scale = 150
  window.emit('moved')
  expect(state).toMatchObject({ bounds: { width: 450, height: 300 }, zoom: 1.5 })
  expect(zooms).toEqual([1.5])
})

test.each([undefined, NaN, 0, -1])('a scale of %s changes nothing, now or later', (scale) => {
  const { state, display, tracker } = trackedWindow()
  display.scale = scale
  tracker.update()
  display.scale = 150
  tracker.update()
  expect(state.bounds).toMatchObject({ width: 450, height: 300 })
})

test('a window created at its scaled size keeps it and gets its zoom when it is first shown', () => {
  const { state, window, zooms } = trackedWindow({ scaledBounds: { x: 0, y: 0, width: 300, height: 200 } })
  expect(zooms).toEqual([])
  window.emit('show')
  window.emit('show')
  expect(zooms).toEqual([1])
  expect(state.bounds).toMatchObject({ width: 300, height: 200 })
})

test('the chat window keeps its size', () => {
  const { state, display, tracker } = trackedWindow({ disableAutoResize: true })
  display.scale = 150
  tracker.update()
  expect(state).toMatchObject({ bounds: { width: 300, height: 200 }, zoom: 1.5 })
})

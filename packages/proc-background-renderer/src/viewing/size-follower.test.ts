// @vitest-environment jsdom
import { setImmediate } from 'node:timers/promises'
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { expect, test, vi } from 'vitest'
import { desktop, display } from '../testing/fake-desktop.ts'
import type { PairWindow, PairWindowEvents } from './pair-window.ts'
import { SizeFollower } from './size-follower.ts'

/** A pair window at that place, at the size of a shared window of 500 by 300. */
function openWindow(x: number, y: number) {
  desktop.displays = [display(1, 0)]
  const window = Object.assign(new DelegatingEventEmitter<PairWindowEvents>(), {
    ids: { bwId: 1, wcId: 1 },
    zoomFactor: 1,
    isMoving: false,
    bounds: { x, y, width: 510, height: 345 },
    isBusy: false,
    readBounds: async () => window.bounds,
    setBounds: async (given: Bounds) => void (window.isBusy || (window.bounds = given)),
  })
  const onMaximizeChanged = vi.fn()
  const start = { bounds: window.bounds, remoteSize: { width: 500, height: 300 }, onMaximizeChanged }
  return { window, onMaximizeChanged, size: new SizeFollower(new Scope(), window as unknown as PairWindow, start) }
}

test('a window stays maximized however late it gets its size, until the user resizes it', async () => {
  const { window, onMaximizeChanged, size } = openWindow(10, 10)
  window.isBusy = true
  await size.toggleMaximized()
  window.bounds = { ...window.bounds, width: 600 }
  window.emit('resize')
  await setImmediate()
  expect(onMaximizeChanged.mock.calls).toEqual([[true]])

  window.isBusy = false
  window.emit('done-moving')
  await vi.waitFor(() => expect(window.bounds.width).toBeGreaterThan(700))
  await setImmediate()
  window.bounds = { ...window.bounds, width: 700 }
  window.emit('resize')
  await vi.waitFor(() => expect(onMaximizeChanged.mock.calls).toEqual([[true], [false]]))
})

test('a size from before the maximizing does not end it', async () => {
  const { window, onMaximizeChanged, size } = openWindow(10, 10)
  const read = Promise.withResolvers<Bounds>()
  vi.spyOn(window, 'readBounds').mockReturnValueOnce(read.promise)
  const { bounds } = window
  window.emit('resize')
  await size.toggleMaximized()
  read.resolve(bounds)
  await setImmediate()
  expect(onMaximizeChanged.mock.calls).toEqual([[true]])
})

test('a window that grows stays on the screen, and goes back when it shrinks', async () => {
  const { window, size } = openWindow(600, 300)
  const { workArea } = display(1, 0)
  const follow = async (width: number, height: number) => {
    size.follow({ width, height })
    await vi.waitFor(() => expect(window.bounds.width).toBe(width + 10))
    return window.bounds
  }
  expect(await follow(1000, 600)).toMatchObject({ x: workArea.width - 1010, y: workArea.y + workArea.height - 645 })
  expect(await follow(500, 300)).toEqual({ x: 600, y: 300, width: 510, height: 345 })

  window.bounds = { ...window.bounds, x: 1000 } // by the user, over the edge
  expect(await follow(600, 300)).toMatchObject({ x: 1000, y: 300 })
})

test('a busy window manager does not change the scale that the viewer has chosen', async () => {
  const { window, size } = openWindow(10, 10)
  window.isBusy = true // With a dialog that is larger than its window, and then closed.
  size.follow({ width: 700, height: 400 })
  await setImmediate()
  size.follow({ width: 700, height: 400 })
  await setImmediate()
  window.isBusy = false
  window.bounds = { ...window.bounds, width: 710, height: 445 }
  window.emit('done-moving')
  size.follow({ width: 500, height: 300 })
  await vi.waitFor(() => expect(window.bounds).toMatchObject({ width: 510, height: 345 }))
})

test('a full-screen window goes back to the scale that the viewer has chosen', async () => {
  const { window, size } = openWindow(10, 10)
  const { bounds } = window
  window.bounds = display(1, 0).bounds
  window.emit('done-moving')
  await setImmediate()
  window.bounds = bounds
  size.follow({ width: 600, height: 300 })
  await vi.waitFor(() => expect(window.bounds).toMatchObject({ width: 610, height: 345 }))
})

// @vitest-environment jsdom
import { setImmediate } from 'node:timers/promises'
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { expect, test, vi } from 'vitest'
import { desktop, display } from '../testing/fake-desktop.ts'
import type { PairWindow, PairWindowEvents } from './pair-window.ts'
import { SizeFollower } from './size-follower.ts'

test('a window stays maximized however late it gets its size, until the user resizes it', async () => {
  desktop.displays = [display(1, 0)]
  let bounds: Bounds = { x: 10, y: 10, width: 510, height: 345 }
  let isBusy = true
  const window = Object.assign(new DelegatingEventEmitter<PairWindowEvents>(), {
    ids: { bwId: 1, wcId: 1 },
    zoomFactor: 1,
    isMoving: false,
    readBounds: async () => bounds,
    setBounds: async (given: Bounds) => void (isBusy || (bounds = given)),
  })
  const onMaximizeChanged = vi.fn()
  const start = { bounds, remoteSize: { width: 500, height: 300 }, onMaximizeChanged }
  const size = new SizeFollower(new Scope(), window as unknown as PairWindow, start)

  await size.toggleMaximized().catch(() => {}) // The fake desktop knows no size limits.
  bounds = { ...bounds, width: 600 }
  window.emit('resize')
  await setImmediate()
  expect(onMaximizeChanged.mock.calls).toEqual([[true]])

  isBusy = false
  size.follow(start.remoteSize)
  await vi.waitFor(() => expect(bounds.width).toBeGreaterThan(700))
  await setImmediate()
  bounds = { ...bounds, width: 700 }
  window.emit('resize')
  await vi.waitFor(() => expect(onMaximizeChanged.mock.calls).toEqual([[true], [false]]))
})

// @vitest-environment jsdom
import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import type { UserPointerEvents } from '@orvelle/lib-ipc/contracts/user-pointer.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { nothingShared } from '@orvelle/lib-surfaces/filtered-windows.ts'
import type { CursorMessage } from '@orvelle/lib-surfaces/remote-cursors.ts'
import { makeWindow } from '@orvelle/lib-surfaces/testing/make-window.ts'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { RemoteSurface } from '../viewing/remote-surface.ts'
import { Cursors } from './cursors.ts'

const bob = { jid: 'bob', name: 'Bob Baker', colorId: 2 } as SessionUser

/**
 * A shared window, partly under a private one and under the menu of its dialog; beside them the pair window of Bob's
 * window with the same id. An overlay and a share box lie over all of them.
 */
function setUp(mode: WindowMode = 'control') {
  vi.useFakeTimers()
  const posted: CursorMessage[] = []
  vi.spyOn(BroadcastChannel.prototype, 'postMessage').mockImplementation((message) => posted.push(message))
  const scope = new Scope()
  onTestFinished(() => (scope.end(), void vi.useRealTimers()))

  const shared = makeWindow(5)
  const overlay = makeWindow(1, { w: 2000, h: 1000, orvelle: true, title: 'orvelle-overlay' })
  const box = makeWindow(3, { w: 2000, h: 1000, order: -1, mainShareBox: true })
  const pair: RemoteSurface = {
    sharer: bob,
    surfaceType: 'window',
    canonicalId: 'bob:window:5',
    remoteWindowId: 5,
    nativeWindowId: 7,
    bounds: { x: 1000, y: 0, width: 400, height: 440 },
    isHidden: false,
    mode,
    getWorkArea: (bounds) => ({ ...bounds, y: 40, height: 400 }),
  }
  const pointer = new DelegatingEventEmitter<UserPointerEvents>()
  const sent: PeerMessage[] = []
  const cursors = new Cursors({
    terminalWorkArea: () => undefined,
    sessions: { current: { scope } },
    events: { on() {} },
    pointer,
    shares: {
      filteredWindows: { ...nothingShared, sharedWindows: [shared] },
      allLocalWindows: [
        overlay,
        box,
        makeWindow(2, { x: 300 }),
        makeWindow(9, { w: 50, h: 50, order: 1, parent: 8 }),
        makeWindow(8, { w: 60, h: 60, order: 2, parent: 5 }),
        shared,
      ],
    },
    surfaces: { all: [pair], pointedAt: undefined },
    onPointerMoved() {},
  })
  cursors.startMouseMonitoring()
  const cursor = cursors.addPeer({ scope, user: bob, localUser: bob, send: (message) => sent.push(message) })
  function pointAt(x: number, y: number) {
    pointer.emit('pointer-moved', { x, y })
    return sent.splice(0)
  }
  return { scope, cursor, posted, pointAt }
}

const moveOn = (id: string, x: number, y: number) =>
  ({ event: 'MOUSE_MOVE_EVENT', targetCoords: [{ x, y }], targetIds: [id] }) satisfies PeerMessage
const out = { event: 'MOUSE_OUT_EVENT', wid: 5 }

test('members learn where the user points on shared windows and pair windows, and nowhere else', () => {
  const { pointAt } = setUp()
  expect(pointAt(100, 150)).toEqual([moveOn('device:window:5', 0.25, 0.5)])
  expect(pointAt(40, 30)).toEqual([moveOn('device:window:5', 0.1, 0.1)])
  expect(pointAt(350, 150)).toEqual([out])
  expect(pointAt(360, 150)).toEqual([])
  expect(pointAt(1100, 240)).toEqual([moveOn('bob:window:5', 0.25, 0.5)])
  expect(pointAt(1100, 20)).toEqual([out])
})

test('a user who only watches points at nothing', () => {
  expect(setUp('view').pointAt(1100, 240)).toEqual([])
})

test("a member's cursor shows on what is shared until the member rests, leaves it or goes", () => {
  const { scope, cursor, posted } = setUp()
  const isShownAfter = (ms: number) => {
    vi.advanceTimersByTime(ms)
    const last = posted.at(-1)
    return last?.action === 'updateRemoteMouse' && last.update.isVisible
  }
  const move = (id = 'device:window:5') => cursor.mouseMoved(moveOn(id, 0, 0))

  move('device:window:2')
  expect(isShownAfter(0)).toBe(false)
  move()
  cursor.mouseLeft()
  expect(isShownAfter(299)).toBe(true)
  move()
  expect([isShownAfter(4999), isShownAfter(1)]).toEqual([true, false])
  move()
  cursor.mouseLeft()
  expect(isShownAfter(300)).toBe(false)

  move()
  scope.end()
  vi.runAllTimers()
  expect(posted.at(-1)).toEqual({ action: 'deleteCursor', userJid: 'bob' })
})

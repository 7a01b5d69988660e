import { Scope } from '@orvelle/lib-base/scope.ts'
import { SurfaceType } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { range } from 'es-toolkit'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AppTrackingService, type TrackedWindow } from './app-tracking-service.ts'

const window = (id: number, owner: string, level = 0) => ({ id, owner, w: 30, h: 20, fullscreen: false, level })
const size = { width: 30, height: 20 }

function setUp(windows: TrackedWindow[], isAnonymous = false) {
  const sent: { name: string }[][] = []
  const readWindows = vi.fn(async () => windows)
  const tracker = new AppTrackingService({
    metrics: { addEvent: async (_type, payload) => void sent.push((payload as { apps: [] }).apps) },
    readWindows,
    isAnonymous: async () => isAnonymous,
  })
  const scope = new Scope()
  tracker.start(scope)
  async function share(ids: number[], type: SurfaceType = SurfaceType.WINDOW, waitMs = 10_000): Promise<void> {
    tracker.trackSharedWindows(new Map(ids.map((wid) => [wid, { wid, type }])))
    await vi.advanceTimersByTimeAsync(waitMs)
  }
  return { tracker, scope, readWindows, share, sent, names: () => sent.map((apps) => apps.map(({ name }) => name)) }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('only a lasting change of the grouping is reported', async () => {
  const { share, sent } = setUp([window(1, 'constructor'), window(2, 'constructor'), window(3, 'b')])
  await share([1, 3], SurfaceType.WINDOW, 9000)
  for (const ids of [[1], [2], [1, 2, 99], []]) await share(ids)
  const app = { name: 'constructor', fullscreen: false, partOfFullDisplay: false }
  expect(sent).toEqual([[{ ...app, windows: [size] }], [{ ...app, windows: [size, size] }], []])
})

test('a change is reported later when the window list failed', async () => {
  const { share, readWindows, names } = setUp([window(1, 'a')])
  readWindows.mockRejectedValueOnce(new Error('no list'))
  await share([1])
  await share([1])
  expect(names()).toEqual([['a']])
})

test('anonymous names sort as strings and outlast a session', async () => {
  const windows = range(1, 11).map((id) => window(id, `owner ${id}`))
  const { tracker, scope, share, names } = setUp(windows, true)
  await share(range(1, 11))
  scope.end()
  tracker.start(new Scope())
  await share([7])
  expect(names()).toEqual([[1, 10, ...range(2, 10)].map((number) => `app-${number}`), ['app-7']])
})

test("a shared display's windows are reported every minute, but not after the session", async () => {
  const windows = [window(1, 'a'), window(2, 'status bar', 25)]
  const { scope, share, sent, names } = setUp(windows)
  await share([77], SurfaceType.DISPLAY)
  windows.push(window(3, 'b'))
  await vi.advanceTimersByTimeAsync(115_000)
  expect(names()).toEqual([['a'], ['a', 'b']])
  expect(sent[0]).toMatchObject([{ partOfFullDisplay: true }])
  scope.end()
  expect(vi.getTimerCount()).toBe(0)
})

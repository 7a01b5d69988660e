import { setTimeout as sleep } from 'node:timers/promises'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import type { XDisplay } from '../x11/x-display.ts'

const fromPager = 2
const above = 0
/** A busy window manager may take seconds. Only one that has gone never replies. */
const windowManagerLimitMs = 10_000

const moves = new SerialTaskQueue()
/** Our requests to raise a window that the window manager may not have handled yet. */
const pendingRaises = new Set<{ window: number }>()

/** Raises a window to the top of its level. */
export function raise(x: XDisplay, window: number): void {
  const request = { window }
  pendingRaises.add(request)
  x.tellWindowManager(window, '_NET_RESTACK_WINDOW', [fromPager, 0, above])
  void windowManagerCaughtUp(x).then(() => pendingRaises.delete(request))
}

/**
 * Puts a window directly above another. Some window managers ignore the sibling of a request, so this raises the
 * windows that belong higher, in their order. Moves take turns, because each starts from the result of the last.
 */
export function stackAbove(x: XDisplay, window: number, sibling: number): Promise<void> {
  return moves.add(async () => {
    await windowManagerCaughtUp(x)
    const bottomToTop = await x.numbers(x.root, '_NET_CLIENT_LIST_STACKING')
    if (!bottomToTop.includes(sibling) || !bottomToTop.includes(window)) return
    const higher = bottomToTop.slice(bottomToTop.indexOf(sibling) + 1)
    if (higher[0] === window) return
    if (!higher.includes(window)) raise(x, window)
    for (const other of higher) if (other !== window) raise(x, other)
  })
}

/**
 * If the focused window rises before `until` settles, and not because we have raised it, raises the windows that covered
 * it over it again.
 */
export async function keepCovered(
  x: XDisplay,
  focusedId: () => number | undefined,
  until: Promise<unknown>,
): Promise<void> {
  const covering = new Set<number>()
  let window: number | undefined
  async function check(): Promise<void> {
    const raises = [...pendingRaises] // One that has caused this change is handled by the time of the reply.
    const bottomToTop = await x.numbers(x.root, '_NET_CLIENT_LIST_STACKING')
    if (window !== focusedId()) covering.clear()
    window = focusedId()
    const index = bottomToTop.indexOf(window ?? 0)
    if (index < 0) return
    const overtaken = bottomToTop.slice(0, index).filter((other) => covering.has(other))
    const isOurDoing = [...raises, ...pendingRaises].some((request) => request.window === window)
    if (isOurDoing) for (const other of overtaken) covering.delete(other)
    else for (const other of overtaken) raise(x, other)
    for (const other of bottomToTop.slice(index + 1)) covering.add(other)
  }
  const endWatch = x.watch(x.root, x.client.eventMask.PropertyChange!, ({ atom }) => {
    if (atom === x.atom('_NET_CLIENT_LIST_STACKING')) void check()
  })
  await Promise.allSettled([check(), until])
  await windowManagerCaughtUp(x)
  endWatch()
}

/** Resolves when the window manager has handled all earlier requests: it is asked to resize a hidden window after them. */
async function windowManagerCaughtUp(x: XDisplay): Promise<void> {
  const { client, root } = x
  const probe = client.AllocID()
  const { promise: resized, resolve } = Promise.withResolvers<unknown>()
  client.CreateWindow(probe, root, 0, 0, 1, 1)
  const endWatch = x.watch(probe, client.eventMask.StructureNotify!, resolve)
  client.ConfigureWindow(probe, { width: 2 })
  await Promise.race([resized, sleep(windowManagerLimitMs, undefined, { ref: false })])
  endWatch()
  client.DestroyWindow(probe)
}

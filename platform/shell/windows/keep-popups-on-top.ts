import type { XDisplay } from '../x11/x-display.ts'
import { allWindows } from './all-windows.ts'

/**
 * The window manager has one always-on-top level, and the application needs two. A window of the higher level is raised
 * again whenever another window covers it.
 */
export function keepPopupsOnTop(x: XDisplay): void {
  const stacking = x.atom('_NET_CLIENT_LIST_STACKING')
  x.watch(x.root, x.client.eventMask.PropertyChange!, async ({ name, atom }) => {
    if (name !== 'PropertyNotify' || atom !== stacking) return
    const popups = new Map(
      [...allWindows.values()].filter((each) => each.isPopup()).map((each) => [each.desktopId, each]),
    )
    if (popups.size === 0) return
    const windows = await x.numbers(x.root, '_NET_CLIENT_LIST_STACKING')
    for (const id of coveredPopups(windows, new Set(popups.keys()))) popups.get(id)!.moveTop()
  })
}

/** Returns the popups that lie below another kind of window, lowest first, so that raising them keeps their order. */
export function coveredPopups(bottomToTop: readonly number[], popups: ReadonlySet<number>): number[] {
  const highestOther = bottomToTop.findLastIndex((id) => !popups.has(id))
  return highestOther < 0 || !bottomToTop.slice(0, highestOther).some((id) => popups.has(id))
    ? []
    : bottomToTop.filter((id) => popups.has(id))
}

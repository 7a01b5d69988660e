import type { XDisplay } from '../x11/x-display.ts'
import { allWindows } from './all-windows.ts'

/**
 * The desktop knows one level above ordinary windows, the application two. Whenever another window has come over one of
 * the upper level, that one is raised again.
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

/** Those below a window of another kind, the lowest first, so that they keep their order. */
export function coveredPopups(bottomToTop: readonly number[], popups: ReadonlySet<number>): number[] {
  const highestOther = bottomToTop.findLastIndex((id) => !popups.has(id))
  return highestOther < 0 || !bottomToTop.slice(0, highestOther).some((id) => popups.has(id))
    ? []
    : bottomToTop.filter((id) => popups.has(id))
}

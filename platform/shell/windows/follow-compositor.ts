import type { XDisplay } from '../x11/x-display.ts'
import { allWindows } from './all-windows.ts'

const ownerChanges = 0b111

/** Tells every window when a compositor starts or ends. The compositor announces itself by owning a selection. */
export function followCompositor(x: XDisplay): void {
  const selection = x.atom('_NET_WM_CM_S0')
  x.extensions.fixes.SelectSelectionInput(x.root, selection, ownerChanges)
  x.client.on('event', (event) => {
    if (event.name !== 'SelectionNotify' || event.selection !== selection) return
    for (const window of allWindows.values()) void window.fitToCompositor()
  })
}

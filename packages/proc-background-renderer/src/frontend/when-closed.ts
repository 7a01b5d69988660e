import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'

const windows = createProxy(browserWindowOrvelle)

/** Resolves when the window has gone, at once if it went before. */
export async function whenClosed(windowId: number): Promise<void> {
  await windows.onClosed(windowId).catch(() => {}) // It fails only for a window that isn't there any more.
}

import { clipboardKeeper } from '@orvelle/lib-ipc/contracts/clipboard-keeper.ts'
import { serveWindow } from '@orvelle/lib-ipc/rpc/serve-window.ts'
import { clipboard } from '@orvelle/shell/electron.ts'
import type { Formats } from '@orvelle/shell/x11/selection.ts'
import type { WindowHandle } from '../windows/window-handle.ts'

/** What is set aside stays in this process; it can be large, and the page has no use for it. */
export function serveClipboardKeeper(page: WindowHandle): void {
  let saved: Formats | undefined
  serveWindow(page.browserWindow.webContents.ipc, clipboardKeeper, {
    async setAside() {
      saved = await clipboard.readFormats()
      // A clipboard manager would refill a clipboard without an owner, so we own it with an empty text.
      clipboard.writeText('')
    },
    restore() {
      if (saved) clipboard.writeFormats(saved)
      saved = undefined
    },
  })
}

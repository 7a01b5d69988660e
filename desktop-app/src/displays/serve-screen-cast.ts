import { DelegatingEventEmitter, type EventsOf } from '@orvelle/lib-base/emitter.ts'
import { type ScreenCastService, screenCast } from '@orvelle/lib-ipc/contracts/screen-cast.ts'
import { serveWindow } from '@orvelle/lib-ipc/rpc/serve-window.ts'
import { ScreenCast } from '@orvelle/native/screen-cast/screen-cast.ts'
import type { WindowHandle } from '../windows/window-handle.ts'

/** Lets this page, and no other, ask the desktop for the picture of a display. There is one at a time. */
export function serveScreenCast(page: WindowHandle): void {
  const endings = new DelegatingEventEmitter<EventsOf<ScreenCastService>>()
  let current: ScreenCast | undefined

  const casts: Pick<ScreenCastService, 'start' | 'stop'> = {
    async start(restoreToken) {
      current?.stop()
      current = new ScreenCast(() => endings.emit('ended'))
      return current.start(restoreToken)
    },
    async stop() {
      current?.stop()
      current = undefined
    },
  }
  serveWindow(page.browserWindow.webContents.ipc, screenCast, endings, casts)
  void page.whenClosed().then(casts.stop)
}

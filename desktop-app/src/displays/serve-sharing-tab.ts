import { DelegatingEventEmitter } from '@orvelle/lib-base/emitter.ts'
import {
  type SharingTabEvents,
  type SharingTabLook,
  type SharingTabRequest,
  type SharingTabService,
  sharingTab,
} from '@orvelle/lib-ipc/contracts/sharing-tab.ts'
import { serveWindow } from '@orvelle/lib-ipc/rpc/serve-window.ts'
import { type PointerUsers, WindowHandles } from '@orvelle/native/handles/window-handles.ts'
import { NativeImage } from '@orvelle/shell/images/native-image.ts'
import { expectAnswer } from '@orvelle/shell/windows/user-elsewhere.ts'
import { mapValues } from 'es-toolkit/object/mapValues'
import type { WindowHandle } from '../windows/window-handle.ts'

/** Lets this page, and no other, put handles on the windows of the desktop. */
export function serveSharingTab(page: WindowHandle, users: PointerUsers): void {
  const requests = new DelegatingEventEmitter<SharingTabEvents>()
  let handles: Promise<WindowHandles<SharingTabRequest>> | undefined

  const tab: Pick<SharingTabService, 'start' | 'show' | 'stop'> = {
    async start(looks) {
      await tab.stop()
      handles = WindowHandles.open(mapValues(looks, toImages), users, (wid, request) => {
        expectAnswer()
        requests.emit('request', request, wid)
      })
      await handles
    },
    async show(windows, eagerWindow) {
      const running = await handles
      running?.show(windows, eagerWindow)
    },
    async stop() {
      const running = handles
      handles = undefined
      await running?.then((each) => each.end())
    },
  }
  serveWindow(page.browserWindow.webContents.ipc, sharingTab, requests, tab)
  void page.whenClosed().then(tab.stop)
}

const toImages = (look: SharingTabLook) => mapValues(look, (picture) => new NativeImage(picture))

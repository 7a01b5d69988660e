import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import { galleryClient } from '@orvelle/lib-ipc/contracts/gallery.ts'
import type { WindowIds } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import { windowCreationService } from '@orvelle/lib-ipc/contracts/window-creation-service.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import type { ScreenBounds } from '../display/screen-bounds.ts'
import { whenClosed } from './when-closed.ts'

const creation = createProxy(windowCreationService)
const windows = createProxy(browserWindowOrvelle)
const registry = getWebContentsRegistry()

/** At zoom 1. */
const size = { width: 820, height: 555 }
const smallest = { width: 172, height: 136 }
const margin = 48

/** The window of a running session, in the upper right of the display. Its page hosts the audio/video conference. */
export class SessionWindow {
  readonly #screenBounds: ScreenBounds
  readonly #onClosed: () => void
  #ids?: WindowIds

  constructor(screenBounds: ScreenBounds, onClosed: () => void) {
    this.#screenBounds = screenBounds
    this.#onClosed = onClosed
  }

  get isOpen(): boolean {
    return this.#ids !== undefined
  }

  /** Made hidden; answers the page's own service. */
  async open(alwaysOnTop: boolean): Promise<ReturnType<typeof galleryClient>> {
    const zoom = await this.#screenBounds.getZoomFactor()
    const { workArea } = this.#screenBounds.display
    const width = Math.round(size.width * zoom)
    const ids = await creation.createWindow('gallery', {
      bounds: {
        x: Math.round(workArea.x + workArea.width - width - margin * zoom),
        y: Math.round(workArea.y + margin * zoom),
        width,
        height: Math.round(size.height * zoom),
      },
      zoom,
      resizable: true,
      minWidth: Math.floor(smallest.width * zoom),
      minHeight: Math.floor(smallest.height * zoom),
      alwaysOnTop,
    })
    this.#ids = ids
    registry.add('gallery', ids.wcId)
    void whenClosed(ids.bwId).then(() => this.#forget(ids))
    return galleryClient(registry)
  }

  async show(): Promise<void> {
    if (!this.#ids) return
    await windows.fadeIn(this.#ids.bwId)
    await windows.moveTop(this.#ids.bwId)
  }

  async close(): Promise<void> {
    if (!this.#ids) return
    const { bwId } = this.#ids
    await windows.fadeOut(bwId)
    await windows.close(bwId)
  }

  #forget(ids: WindowIds): void {
    registry.removeWebContentsWithId(ids.wcId)
    this.#ids = undefined
    this.#onClosed()
  }
}

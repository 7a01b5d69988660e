import type { Bounds, Point } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { WindowIds } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import { creation, windows } from '../clients.ts'
import type { ScreenBounds } from '../display/screen-bounds.ts'
import { defaultBounds, maybeGetPersistedSharingBounds, minimumSize } from './session-window-bounds.ts'

const registry = getWebContentsRegistry()

/** The window of a running session. Its page hosts the audio/video conference. */
export class SessionWindow {
  readonly #screenBounds: Pick<ScreenBounds, 'display' | 'getZoomFactor'>
  #ids?: WindowIds

  constructor(screenBounds: Pick<ScreenBounds, 'display' | 'getZoomFactor'>) {
    this.#screenBounds = screenBounds
  }

  /** The window id, while the window exists. */
  get id(): number | undefined {
    return this.#ids?.bwId
  }

  /** Null while there is no window. */
  async readBounds(): Promise<Bounds | null> {
    return this.#ids ? windows.getBounds(this.#ids.bwId) : null
  }

  async moveTo({ x, y }: Point): Promise<void> {
    if (this.#ids) await windows.setPosition(this.#ids.bwId, x, y)
  }

  /** Creates the window hidden. */
  async open(alwaysOnTop: boolean): Promise<WindowIds> {
    const zoom = await this.#screenBounds.getZoomFactor()
    const { display } = this.#screenBounds
    const bounds = maybeGetPersistedSharingBounds(display) ?? defaultBounds(display.workArea, zoom)
    const { width: minWidth, height: minHeight } = minimumSize(zoom)
    this.#ids = await creation.createWindow('gallery', {
      bounds,
      zoom,
      resizable: true,
      minWidth,
      minHeight,
      alwaysOnTop,
    })
    registry.add('gallery', this.#ids.wcId)
    return this.#ids
  }

  async close(): Promise<void> {
    if (!this.#ids) return
    const { bwId, wcId } = this.#ids
    this.#ids = undefined
    await windows.fadeOut(bwId)
    registry.removeWebContentsWithId(wcId)
    await windows.close(bwId)
  }

  async show(): Promise<void> {
    const { id } = this
    if (id === undefined) return
    await windows.fadeIn(id)
    await windows.moveTop(id)
  }

  async hide(): Promise<void> {
    if (this.#ids) await windows.fadeOut(this.#ids.bwId)
  }

  async focusSharingWindow(): Promise<void> {
    if (this.#ids) await windows.focus(this.#ids.bwId)
  }

  async setSharingAlwaysOnTop(isAlwaysOnTop: boolean): Promise<void> {
    if (this.#ids) await windows.setAlwaysOnTop(this.#ids.bwId, isAlwaysOnTop)
  }

  async toggleSharingAlwaysOnTop(): Promise<void> {
    if (this.#ids) await windows.toggleAlwaysOnTop(this.#ids.bwId)
  }
}

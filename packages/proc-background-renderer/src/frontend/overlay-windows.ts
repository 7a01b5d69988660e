import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { ownTransport } from '@orvelle/lib-ipc/rpc/own-transport.ts'
import { isEqual } from 'es-toolkit'
import { creation, screen, windows } from '../clients.ts'

interface Overlay {
  id: number
  bounds: Bounds
}

/**
 * One transparent window on each display, for cursors, borders and drawings. They stay hidden between sessions, because
 * a new window costs more than a second of processor time.
 */
export class OverlayWindows {
  /** Changes take turns, so that a hiding finds every window. */
  readonly #changes = new SerialTaskQueue()
  readonly #overlays = new Set<Overlay>()

  /** Shows one overlay on each of the present displays, and closes those that fit none. */
  show(): Promise<void> {
    return this.#changes.add(async () => {
      const displays = await screen.getAllDisplays()
      const areas = displays.map(({ workArea }) => ({ ...workArea, x: workArea.x + 1 }))
      const unfit = [...this.#overlays].filter(({ bounds }) => !areas.some((area) => isEqual(area, bounds)))
      await Promise.all(unfit.map((overlay) => this.#close(overlay)))
      for (const area of areas) {
        const overlay = [...this.#overlays].find(({ bounds }) => isEqual(area, bounds))
        await (overlay ? windows.showInactive(overlay.id) : this.#open(area))
      }
    })
  }

  hide(): Promise<void> {
    return this.#changes.add(async () => {
      await Promise.all([...this.#overlays].map(({ id }) => windows.hide(id)))
    })
  }

  async #open(bounds: Bounds): Promise<void> {
    const { bwId: id, wcId } = await creation.createWindow('orvelle-overlay', { bounds, zoom: 1 })
    const overlay = { id, bounds }
    this.#overlays.add(overlay)
    // A crashed page leaves its window behind.
    ownTransport().whenGone(wcId, () => void this.#close(overlay))
  }

  async #close(overlay: Overlay): Promise<void> {
    if (!this.#overlays.delete(overlay)) return
    await windows.close(overlay.id).catch((error) => console.error('Failed to close an overlay', error))
  }
}

import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { creation, screen, windows } from '../clients.ts'

/** One transparent window on each display, for cursors, borders and drawings. */
export class OverlayWindows {
  /** Openings and closings take turns, so that a closing finds every window. */
  readonly #changes = new SerialTaskQueue()
  readonly #ids: number[] = []

  /** Replaces the overlays that exist with one for each of the present displays. */
  open(): Promise<void> {
    return this.#changes.add(async () => {
      await this.#closeAll()
      for (const { workArea } of await screen.getAllDisplays()) {
        const bounds = { ...workArea, x: workArea.x + 1 }
        const { bwId } = await creation.createWindow('orvelle-overlay', { bounds, zoom: 1 })
        this.#ids.push(bwId)
      }
    })
  }

  close(): Promise<void> {
    return this.#changes.add(() => this.#closeAll())
  }

  async #closeAll(): Promise<void> {
    const close = (id: number) => windows.close(id).catch((error) => console.error('Failed to close an overlay', error))
    await Promise.all(this.#ids.splice(0).map(close))
  }
}

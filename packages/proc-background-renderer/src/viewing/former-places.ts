import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { clampIntoArea, containsPoint, isSameSize, rectContainsRect } from '@orvelle/lib-surfaces/rectangles.ts'
import { screen, windows } from '../clients.ts'
import type { SurfaceView } from './surface-view.ts'

/**
 * Where the pair windows of lost members were. A brief loss of the call closes all of them, and the viewer should find
 * them as before when it goes on.
 */
export class FormerPlaces {
  /** By canonical id. */
  readonly #places = new Map<string, { bounds: Bounds; isMaximized: boolean }>()

  keep(canonicalId: string, { window, boundsBeforeMaximize }: SurfaceView): void {
    const bounds = boundsBeforeMaximize ?? window.bounds
    if (bounds) this.#places.set(canonicalId, { bounds, isMaximized: boundsBeforeMaximize !== undefined })
  }

  /** Moves a new window to its former place, unless the monitor there has gone. */
  async restore(canonicalId: string, view: SurfaceView): Promise<void> {
    const place = this.#places.get(canonicalId)
    this.#places.delete(canonicalId)
    if (!place) return
    const { bounds, isMaximized } = place
    const centre = { x: bounds.x + bounds.width / 2, y: bounds.y + bounds.height / 2 }
    const display = await screen.getDisplayNearestPoint(centre)
    if (!containsPoint(display.bounds, centre)) return
    if (isSameSize(bounds, display.bounds)) return // A window on the full screen has no place of its own.
    const placement = view.placementOn(display)
    const size = placement.adjustSize(bounds, 1) // The picture may have another shape by now.
    const target = { ...bounds, ...size }
    // A window that the user has put over the edge of the screen stays there.
    const wasInside = rectContainsRect(display.workArea, bounds)
    await view.window.setBounds(wasInside ? clampIntoArea(target, display.workArea) : target)
    const { aspectRatio, aspectExemptSize } = placement.getAspect()
    await windows.setAspectRatio(view.window.ids.bwId, aspectRatio, aspectExemptSize)
    if (isMaximized) await view.toggleMaximized?.()
  }

  forget(): void {
    this.#places.clear()
  }
}

import type { End } from '@orvelle/lib-base/scope.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { frameInsets } from '@orvelle/lib-surfaces/pair-window-frame.ts'

/** Finds new pair windows a place where they leave the bars of the others to be seen. */
export class PairWindowPlaces {
  readonly #openWindows: () => readonly Bounds[]
  /** Several members can share at the same time. */
  readonly #opening = new Set<Bounds>()

  constructor(openWindows: () => readonly Bounds[]) {
    this.#openWindows = openWindows
  }

  /** Moves the bounds aside if another window lies there. They count as taken until `release` is called. */
  take(wanted: Bounds, { workArea, scaleFactor }: Pick<OrvelleDisplay, 'workArea' | 'scaleFactor'>) {
    const bar = frameInsets(scaleFactor).top
    const others = [...this.#openWindows(), ...this.#opening]
    const bounds = { ...wanted }
    const isTaken = () => others.some(({ x, y }) => Math.abs(x - bounds.x) < bar && Math.abs(y - bounds.y) < bar)
    while (isTaken() && bounds.y + 2 * bar < workArea.y + workArea.height) {
      bounds.x += bar
      bounds.y += bar
    }
    this.#opening.add(bounds)
    const release: End = () => this.#opening.delete(bounds)
    return { bounds, release }
  }
}

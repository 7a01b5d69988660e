import type { End } from '@orvelle/lib-base/scope.ts'
import type { RemoteSurface } from './remote-surface.ts'

/** The surfaces of all members, from their creation until they close. */
export class SurfaceRegistry<Surface extends RemoteSurface = RemoteSurface> {
  /** The canonical id of the shared or remote surface that the local pointer was last seen over. */
  pointedAt: string | undefined
  readonly #surfaces = new Set<Surface>()

  get all(): Surface[] {
    return [...this.#surfaces]
  }

  add(surface: Surface): End {
    this.#surfaces.add(surface)
    return () => this.#surfaces.delete(surface)
  }

  /** The surface whose pair window has that id on this desktop. */
  getWindow(nativeWindowId: number): Surface | undefined {
    return this.all.find((surface) => surface.nativeWindowId === nativeWindowId)
  }

  getWindowByCanonicalId(canonicalId: string): Surface | undefined {
    return this.all.find((surface) => surface.canonicalId === canonicalId)
  }
}

/** What the rest of the process may know of the remote surfaces. */
export type RemoteSurfaceLookup = Omit<SurfaceRegistry, 'add'>

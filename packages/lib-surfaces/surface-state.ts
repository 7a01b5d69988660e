import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { SurfaceType } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'

/** The broadcast channel on which the background process tells the overlays where the surfaces are. */
export const surfacesChannel = 'window-bounds-observer'

/** A window or display of this desktop, as the overlays see it. */
export interface DesktopSurface {
  /** A canonical id; for a pair window, that of the surface it shows. */
  id: string
  surfaceType: SurfaceType
  /** Lower is nearer the front. A display has none. */
  order?: number
  bounds: Bounds
  /** The bounds with the title bar and border that the window manager has added. */
  frame: Bounds
  /** The bounds without the frame and controls of a pair window or terminal. */
  workArea: Bounds
  /** Of the display. */
  scaleFactor: number
  /** The local member's colour id, or -1. */
  borderColorId: number
  /** The local user shares it. */
  shared: boolean
  /** It is a pair window. */
  remote: boolean
  /** Only its frame covers what lies behind, like the title bar of a share box. */
  seeThrough?: boolean
  /** The ids of the shared windows whose pictures show this dialog or menu too. */
  partOf?: readonly string[]
  title: string
  owner: string
}

export type SurfaceChange =
  | { type: 'replace-all-surfaces'; surfaces: ReadonlyMap<string, DesktopSurface> }
  | { type: 'add'; surface: DesktopSurface }
  | { type: 'remove'; id: string }

export type SurfaceMessage = { type: 'GET_SURFACES' } | { type: 'APPLY_CHANGES'; payload: SurfaceChange[] }

/** The publisher and each overlay keep one, and apply the same changes to it. */
export class SurfaceState {
  #surfaces = new Map<string, DesktopSurface>()

  get surfaces(): ReadonlyMap<string, DesktopSurface> {
    return this.#surfaces
  }

  applyChanges(changes: readonly SurfaceChange[]): void {
    for (const change of changes) {
      if (change.type === 'replace-all-surfaces') this.#surfaces = new Map(change.surfaces)
      else if (change.type === 'add') this.#surfaces.set(change.surface.id, change.surface)
      else this.#surfaces.delete(change.id)
    }
  }
}

import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { SurfaceType, type WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { makeCanonicalId } from '@orvelle/lib-surfaces/canonical-id.ts'
import { pictureOf, toRect } from '@orvelle/lib-surfaces/rectangles.ts'
import {
  type DesktopSurface,
  type SurfaceChange,
  type SurfaceMessage,
  SurfaceState,
} from '@orvelle/lib-surfaces/surface-state.ts'
import { isEqual } from 'es-toolkit'
import { isCapturedWith } from './filter-windows.ts'
import type { LocalShares } from './local-shares.ts'
import { isPublishedWindow, isSeeThrough } from './window-exclusion.ts'

export interface SurfaceSources {
  shares: Pick<LocalShares, 'allLocalWindows' | 'filteredWindows' | 'on'>
  /** Returns what the pair window with that id shows. */
  findPairWindow(nativeWindowId: number): { canonicalId: string; getWorkArea(bounds: Bounds): Bounds } | undefined
  /** Undefined for any window but a hosted terminal's. */
  terminalWorkArea(nativeId: number, bounds: Bounds): Bounds | undefined
  colorId(): number
  scaleFactor(): number
}

/** Tells the overlays, for the life of the process, where the windows are and which of them are shared. */
export function publishSurfaces(
  channel: Pick<BroadcastChannel, 'postMessage' | 'addEventListener'>,
  sources: SurfaceSources,
): void {
  const state = new SurfaceState()
  const publish = (change: SurfaceChange) => {
    state.applyChanges([change])
    channel.postMessage({ type: 'APPLY_CHANGES', payload: [change] } satisfies SurfaceMessage)
  }

  channel.addEventListener('message', ({ data }: MessageEvent<SurfaceMessage>) => {
    if (data.type === 'GET_SURFACES') publish({ type: 'replace-all-surfaces', surfaces: state.surfaces })
  })

  sources.shares.on('shared-windows', ({ sharedDisplay }) => {
    const display = sharedDisplay && displaySurface(sharedDisplay, sources.colorId())
    const former = [...state.surfaces.values()].find(({ surfaceType }) => surfaceType === SurfaceType.DISPLAY)
    if (former && former.id !== display?.id) publish({ type: 'remove', id: former.id })
    if (display && display.id !== former?.id) publish({ type: 'add', surface: display })

    const windows = sources.shares.allLocalWindows.filter(isPublishedWindow)
    const all = [...(display ? [display] : []), ...windows.map((window) => windowSurface(window, sources))]
    const surfaces = new Map(all.map((surface) => [surface.id, surface]))
    if (!isEqual(layoutOf(surfaces), layoutOf(state.surfaces))) publish({ type: 'replace-all-surfaces', surfaces })
  })
}

/** What makes the overlays draw again. A new title doesn't. */
function layoutOf(surfaces: ReadonlyMap<string, DesktopSurface>) {
  return new Map(
    [...surfaces].map(([id, { bounds, frame, workArea, order, shared, partOf }]) => [
      id,
      [bounds, frame, workArea, order, shared, partOf],
    ]),
  )
}

function displaySurface(
  { displayId, bounds, spaceId, scaleFactor }: OrvelleDisplay,
  borderColorId: number,
): DesktopSurface {
  return {
    id: makeCanonicalId({ surfaceType: SurfaceType.DISPLAY, nativeId: displayId }),
    surfaceType: SurfaceType.DISPLAY,
    bounds,
    frame: bounds,
    workArea: bounds,
    scaleFactor,
    borderColorId,
    shared: true,
    remote: false,
    title: `Space #${spaceId}`,
    owner: 'Entire Display',
  }
}

function windowSurface(window: WindowData, sources: SurfaceSources): DesktopSurface {
  const { shares, findPairWindow, terminalWorkArea, colorId, scaleFactor } = sources
  const { sharedWindows, implicitlyCapturedWindows } = shares.filteredWindows
  const { surfaceType, order, title, owner } = window
  const bounds = toRect(window)
  const pairWindow = findPairWindow(window.id)
  return {
    id: (pairWindow ?? window).canonicalId,
    surfaceType,
    order,
    bounds,
    frame: window.frame ?? bounds,
    workArea: pairWindow?.getWorkArea(bounds) ?? terminalWorkArea(window.id, bounds) ?? pictureOf(window),
    scaleFactor: scaleFactor(),
    borderColorId: colorId(),
    shared: sharedWindows.some(({ id }) => id === window.id),
    remote: pairWindow !== undefined,
    seeThrough: isSeeThrough(window),
    ...(implicitlyCapturedWindows.includes(window) && {
      partOf: sharedWindows
        .filter((shared) => isCapturedWith(window, shared, shares.allLocalWindows))
        .map(({ canonicalId }) => canonicalId),
    }),
    title,
    owner,
  }
}

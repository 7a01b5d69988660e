import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { SurfaceType } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { overlapFraction, overlapsRect } from '@orvelle/lib-surfaces/rectangles.ts'
import type { DesktopSurface } from '@orvelle/lib-surfaces/surface-state.ts'

const fullscreenFraction = 0.99

/** A surface as one overlay draws it. All rectangles are in screen coordinates. */
export interface Layer {
  surface: DesktopSurface
  /** The middle line of the border round a shared window. The capture draws the one round a display. */
  border?: Bounds
  /** The parts of the overlay that no window in front of the surface covers. */
  uncovered: Bounds[]
}

/** The surfaces that reach into the overlay's area: the windows from back to front, then the displays. */
export function computeLayers(surfaces: Iterable<DesktopSurface>, area: Bounds): Layer[] {
  const near = [...surfaces].filter(({ bounds }) => overlapsRect(bounds, area))
  const displays = near.filter(({ surfaceType }) => surfaceType === SurfaceType.DISPLAY)
  const frontFirst = near.filter((surface) => !displays.includes(surface)).sort((a, b) => a.order! - b.order!)

  const layers: Layer[] = displays.map((surface) => ({ surface, uncovered: [area] }))
  let uncovered = [area]
  for (const surface of frontFirst) {
    layers.unshift({ surface, uncovered, border: surface.shared ? borderOf(surface.bounds, area) : undefined })
    if (!surface.seeThrough) uncovered = uncovered.flatMap((part) => subtract(part, surface.bounds))
  }
  return layers
}

function borderOf(window: Bounds, workArea: Bounds): Bounds {
  const isFullscreen = overlapFraction(workArea, window) >= fullscreenFraction
  const { x, y, width, height } = isFullscreen ? workArea : window
  return isFullscreen
    ? { x: x + 1, y: y + 1, width: width - 2, height: height - 2 }
    : { x: x + 2, y: y + 2, width: width - 3, height: height - 3 }
}

/** What is left of a rectangle above, below, to the left and to the right of a hole. */
function subtract(rect: Bounds, hole: Bounds): Bounds[] {
  if (overlapFraction(rect, hole) === 0) return [rect]
  const { x, y, width, height } = rect
  const top = Math.max(y, hole.y)
  const bottom = Math.min(y + height, hole.y + hole.height)
  const holeRight = hole.x + hole.width
  return [
    { x, y, width, height: top - y },
    { x, y: bottom, width, height: y + height - bottom },
    { x, y: top, width: hole.x - x, height: bottom - top },
    { x: holeRight, y: top, width: x + width - holeRight, height: bottom - top },
  ].filter((part) => part.width > 0 && part.height > 0)
}

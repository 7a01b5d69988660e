import type { Point, Rectangle } from 'electron'
import { overlapOf } from './overlap-of.ts'

/** Returns the display that contains the point, or else the closest one. The first wins a tie. */
export function nearestDisplay<Place extends { bounds: Rectangle }>(
  { x, y }: Point,
  displays: readonly Place[],
): Place {
  const distance = ({ bounds }: Place) => {
    const across = Math.max(bounds.x - x, 0, x - (bounds.x + bounds.width - 1))
    const down = Math.max(bounds.y - y, 0, y - (bounds.y + bounds.height - 1))
    return across ** 2 + down ** 2
  }
  return displays.reduce((best, display) => (distance(display) < distance(best) ? display : best))
}

/** Returns the display that contains most of the area. If none overlaps it, returns the one closest to its centre. */
export function matchingDisplay<Place extends { bounds: Rectangle }>(
  area: Rectangle,
  displays: readonly Place[],
): Place {
  const shared = ({ bounds }: Place) => {
    const { width, height } = overlapOf(area, bounds)
    return width * height
  }
  const best = displays.reduce((best, display) => (shared(display) > shared(best) ? display : best))
  const centre = { x: area.x + area.width / 2, y: area.y + area.height / 2 }
  return shared(best) > 0 ? best : nearestDisplay(centre, displays)
}

import type { Bounds, Point } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { pointInRect } from './rectangles.ts'

/** A window of this desktop as the hit test sees it. Callers add what they need to know about a hit. */
export interface WindowListEntry {
  /** Lower is nearer the front. */
  order: number
  hidden: boolean
  bounds?: Bounds
}

/** The frontmost entry that can be seen at the point. */
export function topmostEntryAt<Entry extends WindowListEntry>(
  entries: readonly Entry[],
  point: Point,
): Entry | undefined {
  return entries
    .filter(({ bounds, hidden }) => bounds && !hidden && pointInRect(bounds, point))
    .sort((a, b) => a.order - b.order)[0]
}

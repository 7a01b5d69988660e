import type { Bounds, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { clampIntoArea, overlapsRect } from '@orvelle/lib-surfaces/rectangles.ts'

/** Returns the bounds of a window of that size, centred in the area. */
export function centred({ width, height }: Size, area: Bounds): Bounds {
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 2),
    width,
    height,
  }
}

/** The same, unless that covers the other window: then in the wider space beside it, as far as the area allows. */
export function centredBeside(size: Size, area: Bounds, other: Bounds | null): Bounds {
  const middle = centred(size, area)
  if (!other || !overlapsRect(middle, other)) return middle
  const otherEnd = other.x + other.width
  const left = { ...area, width: other.x - area.x }
  const right = { ...area, x: otherEnd, width: area.x + area.width - otherEnd }
  return clampIntoArea(centred(size, left.width >= right.width ? left : right), area)
}

/** Moves the window sideways off the other one, as far as the area allows. */
export function pushedOff(window: Bounds, other: Bounds, area: Bounds): Bounds {
  if (!overlapsRect(window, other)) return window
  const isOnRight = window.x + window.width > other.x + other.width
  return clampIntoArea({ ...window, x: isOnRight ? other.x + other.width : other.x - window.width }, area)
}

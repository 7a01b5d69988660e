import type { Bounds, Point, Size } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'

export interface SizeLimits {
  minWidth: number
  maxWidth: number
  minHeight: number
  maxHeight: number
}

const smallestSide = 10

export function toRect({ x, y, w, h }: Pick<WindowData, 'x' | 'y' | 'w' | 'h'>): Bounds {
  return { x, y, width: w, height: h }
}

export function isRect(value: unknown): value is Bounds {
  const sides = Object(value) as Partial<Bounds>
  return [sides.x, sides.y, sides.width, sides.height].every((side) => typeof side === 'number')
}

/** The part of the desktop that the members see as this window. */
export function pictureOf(window: WindowData): Bounds {
  return window.picture ?? toRect(window)
}

export function toWindowRecord({ x, y, width, height }: Bounds): Pick<WindowData, 'x' | 'y' | 'w' | 'h'> {
  return { x, y, w: width, h: height }
}

/** Rounded, because the sides of a window are whole pixels. */
export const isSameSize = (a: Size, b: Size) =>
  Math.round(a.width) === Math.round(b.width) && Math.round(a.height) === Math.round(b.height)

/** The rectangles may share edges. */
export function rectContainsRect(outer: Bounds, inner: Bounds): boolean {
  return pointInRect(outer, inner) && pointInRect(outer, { x: right(inner), y: bottom(inner) })
}

/** All four edges count as inside. */
export function pointInRect(rect: Bounds, { x, y }: Point): boolean {
  return x >= rect.x && x <= right(rect) && y >= rect.y && y <= bottom(rect)
}

/** The right and lower edges count as outside, as they do for pixels. */
export function containsPoint(rect: Bounds, { x, y }: Point): boolean {
  return x >= rect.x && x < right(rect) && y >= rect.y && y < bottom(rect)
}

/** Rectangles that only touch overlap too. */
export function overlapsRect(a: Bounds, b: Bounds): boolean {
  return a.x <= right(b) && b.x <= right(a) && a.y <= bottom(b) && b.y <= bottom(a)
}

/** How much of `rect` lies in `other`, from 0 to 1. */
export function overlapFraction(rect: Bounds, other: Bounds): number {
  const width = Math.min(right(rect), right(other)) - Math.max(rect.x, other.x)
  const height = Math.min(bottom(rect), bottom(other)) - Math.max(rect.y, other.y)
  return width > 0 && height > 0 ? (width * height) / (rect.width * rect.height) : 0
}

/** Turns fractions of an area into a rectangle that keeps the limits and lies in the area. */
export function relativeToAbsoluteRect(fractions: Bounds, area: Bounds, limits: SizeLimits): Bounds {
  const width = clamp(Math.floor(area.width * fractions.width), limits.minWidth, limits.maxWidth)
  const height = clamp(Math.floor(area.height * fractions.height), limits.minHeight, limits.maxHeight)
  return {
    x: clamp(area.x + Math.floor(fractions.x * area.width), area.x, right(area) - width),
    y: clamp(area.y + Math.floor(fractions.y * area.height), area.y, bottom(area) - height),
    width,
    height,
  }
}

/** Shrinks and moves the rectangle as little as it takes to lie in the area. */
export function clampIntoArea(rect: Bounds, area: Bounds): Bounds {
  const width = clamp(rect.width, smallestSide, area.width)
  const height = clamp(rect.height, smallestSide, area.height)
  return {
    x: clamp(rect.x, area.x, right(area) - width),
    y: clamp(rect.y, area.y, bottom(area) - height),
    width,
    height,
  }
}

const right = ({ x, width }: Bounds) => x + width
const bottom = ({ y, height }: Bounds) => y + height

/** The lower limit wins when the two conflict. */
const clamp = (value: number, lower: number, upper: number) => Math.max(lower, Math.min(upper, value))

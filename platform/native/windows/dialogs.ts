import { descendsFrom } from '@orvelle/lib-base/descends-from.ts'
import type { Rectangle } from 'electron'

interface Nested {
  id: number
  bounds: Rectangle
  /** The window that this one belongs to. */
  parent?: number
}

/** The part of the desktop that a window's picture shows: its open dialogs can be larger than the window. */
export function areaWithDialogs({ id, bounds }: Nested, openDialogs: readonly Nested[]): Rectangle {
  const own = openDialogs.filter((dialog) => descendsFrom(dialog, id, openDialogs)).map((dialog) => dialog.bounds)
  return own.reduce(unionOf, bounds)
}

function unionOf(a: Rectangle, b: Rectangle): Rectangle {
  const [x, y] = [Math.min(a.x, b.x), Math.min(a.y, b.y)]
  const right = Math.max(a.x + a.width, b.x + b.width)
  const bottom = Math.max(a.y + a.height, b.y + b.height)
  return { x, y, width: right - x, height: bottom - y }
}

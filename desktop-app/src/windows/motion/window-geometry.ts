import type { Point, Rectangle, Size } from 'electron'

export function centreOf({ x, y, width, height }: Rectangle): Point {
  return { x: x + width / 2, y: y + height / 2 }
}

/** Returns a window's bounds after a resize: its top edge stays, and its sides are kept inside the work area. */
export function withSize(window: Rectangle, size: Size, workArea: Rectangle): Rectangle {
  const width = Math.round(size.width)
  const rightLimit = workArea.x + workArea.width
  const x = window.x + size.width > rightLimit ? rightLimit - width : Math.max(window.x, workArea.x)
  return { x, y: window.y, width, height: Math.round(size.height) }
}

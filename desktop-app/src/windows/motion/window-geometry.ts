import type { Point, Rectangle, Size } from 'electron'

export function centreOf({ x, y, width, height }: Rectangle): Point {
  return { x: x + width / 2, y: y + height / 2 }
}

/** Where a window stands once it has a new size: its top edge stays, its sides stay inside the work area. */
export function withSize(window: Rectangle, size: Size, workArea: Rectangle): Rectangle {
  const width = Math.round(size.width)
  const rightLimit = workArea.x + workArea.width
  const x = window.x + size.width > rightLimit ? rightLimit - width : Math.max(window.x, workArea.x)
  return { x, y: window.y, width, height: Math.round(size.height) }
}

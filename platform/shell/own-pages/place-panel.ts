export interface Rect {
  x: number
  y: number
  width: number
  height: number
}

/**
 * Positions a menu beside its anchor, which is the parent entry or a point. The menu flips to the other side if there
 * is no room, and stays inside the area.
 */
export function placePanel(
  anchor: Rect,
  size: { width: number; height: number },
  area: Rect,
): { x: number; y: number } {
  const right = anchor.x + anchor.width
  const hasRoomRight = right + size.width <= area.x + area.width
  const hasRoomLeft = anchor.x - size.width >= area.x
  const hasRoomBelow = anchor.y + size.height <= area.y + area.height
  const hasRoomAbove = anchor.y - size.height >= area.y
  const x = !hasRoomRight && hasRoomLeft ? anchor.x - size.width : right
  const y = !hasRoomBelow && hasRoomAbove && !anchor.width ? anchor.y - size.height : anchor.y
  return {
    x: Math.max(area.x, Math.min(x, area.x + area.width - size.width)),
    y: Math.max(area.y, Math.min(y, area.y + area.height - size.height)),
  }
}

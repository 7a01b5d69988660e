type Size = Record<'width' | 'height', number>
type Area = Size & Record<'x' | 'y', number>

/** A pixel of rounding on each side doesn't count. */
export function hasRatio({ width, height }: Size, aspectRatio: number): boolean {
  return Math.abs(width / aspectRatio - height) <= 1 + 1 / aspectRatio
}

/** The largest rectangle with that ratio in the middle of the area. */
export function fitInside(area: Area, aspectRatio: number): Area {
  if (hasRatio(area, aspectRatio)) return area
  const width = Math.min(area.width, area.height * aspectRatio)
  const height = width / aspectRatio
  return { x: area.x + (area.width - width) / 2, y: area.y + (area.height - height) / 2, width, height }
}

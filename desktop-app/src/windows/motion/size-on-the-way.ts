import type { Size } from 'electron'

/** A size on its way to another, from progress 0 to 1: quick at first, slower towards the end. */
export function sizeOnTheWay(from: Size, to: Size, progress: number): Size {
  const side = (start: number, end: number) => Math.floor(start + (end - start) * ((progress - 1) ** 3 + 1))
  return { width: side(from.width, to.width), height: side(from.height, to.height) }
}

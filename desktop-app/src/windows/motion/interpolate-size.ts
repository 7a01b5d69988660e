import type { Size } from 'electron'

/** Interpolates between two sizes with a cubic ease-out; `progress` goes from 0 to 1. */
export function interpolateSize(from: Size, to: Size, progress: number): Size {
  const side = (start: number, end: number) => Math.floor(start + (end - start) * ((progress - 1) ** 3 + 1))
  return { width: side(from.width, to.width), height: side(from.height, to.height) }
}

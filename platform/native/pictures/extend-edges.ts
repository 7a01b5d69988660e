import type { Place } from './place.ts'

/** The size of a codec's block, in pixels. */
export const blockSize = 16

/**
 * Repeats each window's edge pixels up to the end of their block. Otherwise the black padding would bleed into them.
 */
export function extendEdges(pixels: Uint32Array, pictureWidth: number, places: readonly Place[]): void {
  for (const { x, y, width, height } of places) {
    for (let row = y; row < y + height; row++) {
      const end = row * pictureWidth + x + width
      pixels.fill(pixels[end - 1]!, end, end + restOfBlock(x + width))
    }
    const last = (y + height - 1) * pictureWidth
    for (let count = 1; count <= restOfBlock(y + height); count++) {
      pixels.copyWithin(last + count * pictureWidth, last, last + pictureWidth)
    }
  }
}

const restOfBlock = (end: number) => -end & (blockSize - 1)

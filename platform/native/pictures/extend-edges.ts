import type { Place } from './place.ts'

/** Codecs work in blocks of so many pixels. */
export const blockSize = 16

/**
 * Carries the last pixels of each window on to the end of their block, where nothing else lies. Else the black beside
 * them would tint them.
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

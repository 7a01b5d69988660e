import { zstdDecompressSync } from 'node:zlib'
import { bytesOfRows, type PixelPicture, readExactPicture, type Rows } from '../pictures/exact-picture.ts'

/** So small that the same memory serves again and again. A single large piece takes several times as long. */
const pieceLength = 256 * 1024

/** A picture whose pixels take the place of the former one's. */
export interface UnpackedPicture extends PixelPicture {
  /** Counts the pictures. */
  number: number
  /** The rows in which it can differ from the former one. */
  changed: Rows
}

/** Puts together what a member's `PicturePacker` has taken apart. */
export class PictureUnpacker {
  /** The newest picture, unless one after it is missing. */
  picture: UnpackedPicture | undefined
  #count = 0

  /**
   * Returns nothing for a picture that builds on one that we don't have, and for what isn't a picture. Then only a whole
   * one helps.
   */
  unpack(bytes: ArrayBuffer): UnpackedPicture | undefined {
    return (this.picture = this.#renew(bytes))
  }

  #renew(bytes: ArrayBuffer): UnpackedPicture | undefined {
    const next = readExactPicture(bytes)
    if (!next) return undefined
    const { packed, top, rows, ...picture } = next
    const { width, height } = picture
    const former = this.picture?.width === width && this.picture.height === height ? this.picture : undefined
    if (!former && rows < height) return undefined
    const changed = decompress(packed, 4 * width * rows)
    if (!changed) return undefined
    const pixels = former?.pixels ?? new Uint32Array(width * height)
    changed.copy(bytesOfRows({ width, pixels }, top, rows))
    return { ...picture, pixels, number: ++this.#count, changed: { top, end: top + rows } }
  }
}

/** Returns nothing for what doesn't have this length, which no honest member sends. */
function decompress(packed: Uint8Array, length: number): Buffer | undefined {
  try {
    const pixels = zstdDecompressSync(packed, { chunkSize: pieceLength, maxOutputLength: length })
    return pixels.length === length ? pixels : undefined
  } catch {
    return undefined
  }
}

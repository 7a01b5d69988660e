import { constants, zstdCompressSync } from 'node:zlib'
import { bytesOfRows, maxPixels, type PixelPicture, type Rows, writeExactPicture } from '../pictures/exact-picture.ts'

/** Text stays below it. Of photos and films the video shows a good picture sooner. */
const packedLimit = 500_000
const level = 3

/** Packs pictures without loss, or only the rows that a viewer lacks. */
export class PicturePacker {
  #former = { width: 0, height: 0, pixels: new Uint32Array() }

  /** Returns the rows in which the picture differs from the one before, or nothing if none of that one can be kept. */
  compare({ width, height, pixels }: PixelPicture): Rows | undefined {
    const former = this.#former
    if (former.width !== width || former.height !== height) {
      this.#former = { width, height, pixels: pixels.slice() }
      return undefined
    }
    const isKept = (row: number) => bytesOfRows({ width, pixels }, row, 1).equals(bytesOfRows(former, row, 1))
    let [top, end] = [0, height]
    while (top < end && isKept(top)) top++
    while (end > top && isKept(end - 1)) end--
    bytesOfRows({ width, pixels }, top, end - top).copy(bytesOfRows(former, top, end - top))
    return { top, end }
  }

  /** Returns nothing if that would be too large. */
  pack(picture: PixelPicture, lacking: Rows): Uint8Array<ArrayBuffer> | undefined {
    if (picture.width * picture.height > maxPixels) return undefined
    // There is always a row, since the places may have changed alone.
    const top = Math.min(lacking.top, picture.height - 1)
    const rows = Math.max(1, Math.min(lacking.end, picture.height) - top)
    const packed = compress(bytesOfRows(picture, top, rows))
    return packed && writeExactPicture({ ...picture, top, rows, packed })
  }
}

function compress(pixels: Buffer): Buffer | undefined {
  try {
    const params = { [constants.ZSTD_c_compressionLevel]: level }
    return zstdCompressSync(pixels, { params, chunkSize: packedLimit, maxOutputLength: packedLimit })
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ERR_BUFFER_TOO_LARGE') return undefined
    throw error
  }
}

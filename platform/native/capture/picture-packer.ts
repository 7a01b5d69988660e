import { constants, zstdCompressSync } from 'node:zlib'
import { bytesOfRows, maxPixels, type PixelPicture, writeExactPicture } from '../pictures/exact-picture.ts'

/** Text stays below it. Of photos and films the video shows a good picture sooner. */
const packedLimit = 500_000
const level = 3

/** Packs pictures without loss, each as its difference from the one before. */
export class PicturePacker {
  #former = { width: 0, height: 0, pixels: new Uint32Array() }

  /** Returns nothing if the picture is too large. The next one is then its difference from an earlier one. */
  pack(picture: PixelPicture): Uint8Array<ArrayBuffer> | undefined {
    const { width, height, pixels } = picture
    if (width * height > maxPixels) return undefined
    const former = this.#former
    const hasSameSize = former.width === width && former.height === height
    const isKept = (row: number) => hasSameSize && bytesOfRows(picture, row, 1).equals(bytesOfRows(former, row, 1))
    let [top, end] = [0, height]
    while (top < height - 1 && isKept(top)) top++
    while (end > top + 1 && isKept(end - 1)) end--

    const rows = end - top
    const changed = bytesOfRows(picture, top, rows)
    const packed = compress(changed)
    if (!packed) return undefined
    if (hasSameSize) changed.copy(bytesOfRows(former, top, rows))
    else this.#former = { width, height, pixels: pixels.slice() }
    return writeExactPicture({ ...picture, top, rows, packed })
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

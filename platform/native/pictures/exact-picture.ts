import type { Rectangle, Size } from 'electron'
import { isInside, type Place } from './place.ts'

/** Names the format, with its version. Members whose application has another one get the video alone. */
export const exactPictureFormat = 'exact-pictures-1'

/** What a member shares at one moment. */
export interface PixelPicture extends Size {
  /** 0xrrggbb. */
  pixels: Uint32Array
  places: readonly Place[]
  /** In hundredths of a second, by the sharer's clock. The video frame of the same picture has it too. */
  takenAt: number
}

/** How a picture travels beside the video: without loss, and only the rows that differ from the picture before. */
export interface ExactPicture extends Omit<PixelPicture, 'pixels'> {
  top: number
  rows: number
  /** The pixels of these rows, compressed with Zstandard. */
  packed: Uint8Array
}

/** Rows of a picture, from `top` to before `end`. */
export interface Rows {
  top: number
  end: number
}

export const allRows: Rows = { top: 0, end: Infinity }
export const noRows: Rows = { top: Infinity, end: 0 }

const headLength = 6
const placeLength = 5
/** As large as `arrangePicture` makes one on a display with 5120 × 2880 pixels. */
export const maxPixels = 2 * 5120 * 2880

/** The packed pixels follow on a row of 32-bit numbers. */
export function writeExactPicture(picture: ExactPicture): Uint8Array<ArrayBuffer> {
  const { width, height, top, rows, takenAt, places, packed } = picture
  const head = Uint32Array.of(
    ...[width, height, top, rows, takenAt, places.length],
    ...places.flatMap(({ id, x, y, width, height }) => [id, x, y, width, height]),
  )
  const bytes = new Uint8Array(head.byteLength + packed.length)
  bytes.set(new Uint8Array(head.buffer))
  bytes.set(packed, head.byteLength)
  return bytes
}

/** The bytes come from another member. Returns nothing if they aren't a picture. */
export function readExactPicture(bytes: ArrayBuffer): ExactPicture | undefined {
  const numbers = new Uint32Array(bytes, 0, Math.floor(bytes.byteLength / 4))
  const [width = 0, height = 0, top = 0, rows = 0, takenAt = 0, placeCount = 0] = numbers
  const end = headLength + placeCount * placeLength
  if (end > numbers.length || width * height > maxPixels || top + rows > height) return undefined
  const places: Place[] = []
  for (let at = headLength; at < end; at += placeLength) {
    const [id = 0, x = 0, y = 0, width = 0, height = 0] = numbers.subarray(at)
    places.push({ id, x, y, width, height })
  }
  if (!places.every((place) => isInside(place, { width, height }))) return undefined
  return { width, height, top, rows, takenAt, places, packed: new Uint8Array(bytes, 4 * end) }
}

/** The bytes of some rows, in place. */
export function bytesOfRows({ width, pixels }: Pick<PixelPicture, 'width' | 'pixels'>, top: number, rows: number) {
  const { buffer, byteOffset, byteLength } = pixels.subarray(top * width, (top + rows) * width)
  return Buffer.from(buffer, byteOffset, byteLength)
}

/**
 * Copies some of the picture's rows to the pixels of a part of it. Returns which rows of the part that were. What lies
 * outside of the picture keeps its pixels.
 */
export function copyPixels(picture: PixelPicture, part: Rectangle, pixels: Uint32Array, rows = allRows): Rows {
  const { width, height } = picture
  const length = Math.min(part.width, width - part.x)
  const top = Math.max(0, rows.top - part.y)
  const end = Math.min(part.height, height - part.y, rows.end - part.y)
  for (let row = top; row < end; row++) {
    const start = (part.y + row) * width + part.x
    pixels.set(picture.pixels.subarray(start, start + length), row * part.width)
  }
  return { top, end }
}

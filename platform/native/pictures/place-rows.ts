import type { Place } from './place.ts'
import type { VideoFrame } from './video-frame.ts'

// A member has one video track for all windows, so each frame carries its own layout: it begins with one row of black
// and white cells per window. A separate message could not be matched to a frame, and a frame drawn with another
// frame's layout would show pieces of other windows. A cell's side is 1/128 of the frame's width, which survives strong
// compression and downscaling.

export const cellsPerRow = 128
const black = 16
const white = 235
const middle = (black + white) / 2
const noColour = 128

/** Writes the header rows for these places into a frame whose width is a multiple of 128. */
export function writePlaces(frame: VideoFrame, places: readonly Place[]): void {
  const { width, height, data } = frame
  const cell = width / cellsPerRow
  places.forEach((place, index) => {
    const bytes = encode(place, cell, places.length - 1 - index)
    const start = index * cell * width
    for (let bit = 0; bit < cellsPerRow; bit++) {
      const isSet = (bytes[bit >> 3]! >> (bit & 7)) & 1
      data.fill(isSet ? white : black, start + bit * cell, start + (bit + 1) * cell)
    }
    for (let line = 1; line < cell; line++) data.copyWithin(start + line * width, start, start + width)
  })
  const colours = (Math.ceil((places.length * cell) / 2) * width) / 2
  const uPlane = width * height
  data.fill(noColour, uPlane, uPlane + colours)
  data.fill(noColour, uPlane * 1.25, uPlane * 1.25 + colours)
}

/** Returns the places in a received frame, in that frame's pixels. Empty if the header is missing or unreadable. */
export function readPlaces({ width, height, data }: VideoFrame): Place[] {
  const cell = width / cellsPerRow
  const places: Place[] = []
  for (let row = 0; (row + 1) * cell <= height; row++) {
    const line = Math.floor((row + 0.5) * cell) * width
    const bytes = new Uint8Array(cellsPerRow / 8)
    for (let bit = 0; bit < cellsPerRow; bit++) {
      if (data[line + Math.floor((bit + 0.5) * cell)]! > middle) bytes[bit >> 3]! |= 1 << (bit & 7)
    }
    const decoded = decode(bytes, cell)
    if (!decoded || !isInside(decoded.place, width, height)) return []
    places.push(decoded.place)
    if (decoded.rowsLeft === 0) return places
  }
  return []
}

function encode({ id, x, y, width, height }: Place, cell: number, rowsLeft: number): Uint8Array {
  const row = new DataView(new ArrayBuffer(cellsPerRow / 8))
  row.setUint32(0, id)
  for (const [index, value] of [x, y, width, height].entries()) row.setUint16(4 + 2 * index, value)
  row.setUint8(12, cell)
  row.setUint8(13, rowsLeft)
  row.setUint16(14, checksum(row))
  return new Uint8Array(row.buffer)
}

function decode(bytes: Uint8Array, cell: number): { place: Place; rowsLeft: number } | undefined {
  const row = new DataView(bytes.buffer)
  if (row.getUint16(14) !== checksum(row)) return undefined
  const scale = cell / row.getUint8(12)
  const [x, y, width, height] = [4, 6, 8, 10].map((at) => Math.round(row.getUint16(at) * scale))
  // Chroma is stored for pairs of pixels, so positions must be even.
  return {
    place: { id: row.getUint32(0), x: x! & ~1, y: y! & ~1, width: width!, height: height! },
    rowsLeft: row.getUint8(13),
  }
}

/** Places come from another member and must be checked. */
function isInside({ x, y, width, height }: Place, frameWidth: number, frameHeight: number): boolean {
  return width > 0 && height > 0 && x + width <= frameWidth && y + height <= frameHeight
}

function checksum(row: DataView): number {
  let sum = 1 // Makes the checksum of an all-black row invalid.
  for (let at = 0; at < 14; at++) sum = (sum * 31 + row.getUint8(at)) & 0xffff
  return sum
}

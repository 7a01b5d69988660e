import type { Place } from './place.ts'
import type { VideoFrame } from './video-frame.ts'

// A member has one video track for all windows, so each picture says itself where they lie: it begins with a row of
// black and white cells for each window. A message beside the video would belong to no certain frame, and a picture
// drawn by the places of the next one shows pieces of other windows. Cells are a 128th of the picture wide and high:
// large enough for strong compression and for a picture that was scaled down on its way.

export const cellsPerRow = 128
const black = 16
const white = 235
const middle = (black + white) / 2
const noColour = 128

/** Writes the rows for these places over the top of a frame, whose width is a multiple of 128. */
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

/** The places in a received frame, in its own pixels; none when it carries none or they can't be read. */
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
  // Colours are kept for pairs of pixels.
  return {
    place: { id: row.getUint32(0), x: x! & ~1, y: y! & ~1, width: width!, height: height! },
    rowsLeft: row.getUint8(13),
  }
}

/** What a member sends may name any place. */
function isInside({ x, y, width, height }: Place, frameWidth: number, frameHeight: number): boolean {
  return width > 0 && height > 0 && x + width <= frameWidth && y + height <= frameHeight
}

function checksum(row: DataView): number {
  let sum = 1 // An all black row is none.
  for (let at = 0; at < 14; at++) sum = (sum * 31 + row.getUint8(at)) & 0xffff
  return sum
}

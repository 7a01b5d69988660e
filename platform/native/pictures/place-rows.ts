import { isInside, type Place } from './place.ts'
import type { VideoFrame } from './video-frame.ts'

// A member has one video track for all windows, so each frame carries its own layout: it begins with one row of black
// and white cells per window. A separate message could not be matched to a frame, and a frame drawn with another
// frame's layout would show pieces of other windows. A cell's side is 1/128 of the frame's width, which survives strong
// compression and downscaling. The row after the last window's has the time in place of an id.

export const cellsPerRow = 128
const black = 16
const white = 235
const middle = (black + white) / 2
const noColour = 128

/** Writes the header rows into a frame whose width is a multiple of 128. */
export function writePlaces(frame: VideoFrame, places: readonly Place[], takenAt: number): void {
  const { width, height, data } = frame
  const cell = width / cellsPerRow
  const rows = [...places, { id: takenAt, x: 0, y: 0, width: 0, height: 0 }]
  rows.forEach((row, index) => {
    const bytes = encode(row, cell, Math.max(0, places.length - 1 - index))
    const start = index * cell * width
    for (let bit = 0; bit < cellsPerRow; bit++) {
      const isSet = (bytes[bit >> 3]! >> (bit & 7)) & 1
      data.fill(isSet ? white : black, start + bit * cell, start + (bit + 1) * cell)
    }
    for (let line = 1; line < cell; line++) data.copyWithin(start + line * width, start, start + width)
  })
  const colours = (Math.ceil((rows.length * cell) / 2) * width) / 2
  const uPlane = width * height
  data.fill(noColour, uPlane, uPlane + colours)
  data.fill(noColour, uPlane * 1.25, uPlane * 1.25 + colours)
}

/** Returns the places in a received frame, in that frame's pixels. Empty if the header is missing or unreadable. */
export function readPlaces(frame: VideoFrame): Place[] {
  const cell = frame.width / cellsPerRow
  const places: Place[] = []
  for (let row = 0; (row + 1) * cell <= frame.height; row++) {
    const decoded = decode(readRow(frame, row), cell)
    if (!decoded || !isInside(decoded.place, frame)) return []
    places.push(decoded.place)
    if (decoded.rowsLeft === 0) return places
  }
  return []
}

/** Returns when a received frame with this many places was taken. Members with older versions don't tell. */
export function readTakenAt(frame: VideoFrame, placeCount: number): number | undefined {
  const row = decode(readRow(frame, placeCount), frame.width / cellsPerRow)?.place
  return row?.width === 0 ? row.id : undefined // Where only some rows can be read, it can be a window's.
}

function readRow({ width, data }: VideoFrame, index: number): DataView {
  const cell = width / cellsPerRow
  const line = Math.floor((index + 0.5) * cell) * width
  const bytes = new Uint8Array(cellsPerRow / 8)
  for (let bit = 0; bit < cellsPerRow; bit++) {
    if (data[line + Math.floor((bit + 0.5) * cell)]! > middle) bytes[bit >> 3]! |= 1 << (bit & 7)
  }
  return new DataView(bytes.buffer)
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

function decode(row: DataView, cell: number): { place: Place; rowsLeft: number } | undefined {
  if (row.getUint16(14) !== checksum(row)) return undefined
  const scale = cell / row.getUint8(12)
  const [x, y, width, height] = [4, 6, 8, 10].map((at) => Math.round(row.getUint16(at) * scale))
  // Chroma is stored for pairs of pixels, so positions must be even.
  return {
    place: { id: row.getUint32(0), x: x! & ~1, y: y! & ~1, width: width!, height: height! },
    rowsLeft: row.getUint8(13),
  }
}

function checksum(row: DataView): number {
  let sum = 1 // Makes the checksum of an all-black row invalid.
  for (let at = 0; at < 14; at++) sum = (sum * 31 + row.getUint8(at)) & 0xffff
  return sum
}

import { promisify } from 'node:util'
import { crc32, deflate, inflateSync } from 'node:zlib'

/** Straight (not premultiplied) red, green, blue and alpha bytes, row by row. */
export interface Bitmap {
  width: number
  height: number
  pixels: Uint8Array
}

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const channelsOf: Record<number, number> = { 2: 3, 6: 4 }

/** The packing takes some milliseconds, on another thread. */
export async function encodePng({ width, height, pixels }: Bitmap): Promise<Buffer> {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 6], 8)
  const rows = Buffer.alloc((width * 4 + 1) * height) // each row begins with its filter, 0
  for (let y = 0; y < height; y++) {
    rows.set(pixels.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1)
  }
  const packed = await promisify(deflate)(rows)
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', packed), chunk('IEND')])
}

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const bytes = Buffer.alloc(data.length + 12)
  bytes.writeUInt32BE(data.length, 0)
  bytes.write(type, 4, 'latin1')
  data.copy(bytes, 8)
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), data.length + 8)
  return bytes
}

/** Decodes a PNG with 8 bits per channel and no palette. Throws for anything else. */
export function decodePng(file: Buffer): Bitmap {
  if (!file.subarray(0, 8).equals(signature)) throw new Error('Not a PNG file')
  const data = []
  for (let at = 33; at + 12 <= file.length; at += file.readUInt32BE(at) + 12) {
    if (file.toString('latin1', at + 4, at + 8) === 'IDAT')
      data.push(file.subarray(at + 8, at + 8 + file.readUInt32BE(at)))
  }
  const [width, height] = [file.readUInt32BE(16), file.readUInt32BE(20)]
  const [depth, colour, , , isInterlaced] = file.subarray(24, 29)
  const channels = channelsOf[colour!]
  if (depth !== 8 || !channels || isInterlaced) throw new Error('A PNG file of a kind that is not supported')

  const lines = unfilter(inflateSync(Buffer.concat(data)), width * channels, channels)
  if (lines.length < width * height * channels) throw new Error('A PNG file that ends early')
  const pixels = new Uint8Array(width * height * 4).fill(255)
  for (let i = 0; i < width * height; i++) {
    for (let channel = 0; channel < channels; channel++) pixels[i * 4 + channel] = lines[i * channels + channel]!
  }
  return { width, height, pixels }
}

/** Undoes the row filters; `step` is the distance of a byte from its left neighbour. */
function unfilter(filtered: Buffer, stride: number, step: number): Buffer {
  const lines = Buffer.alloc((filtered.length / (stride + 1)) * stride)
  for (let row = 0; row * stride < lines.length; row++) {
    const filter = filtered[row * (stride + 1)]!
    for (let i = 0; i < stride; i++) {
      const at = row * stride + i
      const left = i < step ? 0 : lines[at - step]!
      const up = row ? lines[at - stride]! : 0
      const upLeft = row && i >= step ? lines[at - stride - step]! : 0
      lines[at] = filtered[row * (stride + 1) + 1 + i]! + predict(filter, left, up, upLeft)
    }
  }
  return lines
}

function predict(filter: number, left: number, up: number, upLeft: number): number {
  if (filter === 0) return 0
  if (filter === 1) return left
  if (filter === 2) return up
  if (filter === 3) return (left + up) >> 1
  const toLeft = Math.abs(up - upLeft)
  const toUp = Math.abs(left - upLeft)
  const toUpLeft = Math.abs(left + up - 2 * upLeft)
  return toLeft <= toUp && toLeft <= toUpLeft ? left : toUp <= toUpLeft ? up : upLeft
}

import { crc32, deflateSync, inflateSync } from 'node:zlib'

/** Straight (not premultiplied) red, green, blue and alpha bytes, row by row. */
export interface Bitmap {
  width: number
  height: number
  pixels: Uint8Array
}

const signature = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a])
const channelsOf: Record<number, number> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 }
const adam7 = [
  [0, 0, 8, 8],
  [4, 0, 8, 8],
  [0, 4, 4, 8],
  [2, 0, 4, 4],
  [0, 2, 2, 4],
  [1, 0, 2, 2],
  [0, 1, 1, 2],
] as const

export function encodePng({ width, height, pixels }: Bitmap): Buffer {
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width, 0)
  header.writeUInt32BE(height, 4)
  header.set([8, 6], 8)
  const rows = Buffer.alloc((width * 4 + 1) * height) // each row begins with its filter, 0
  for (let y = 0; y < height; y++) {
    rows.set(pixels.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1)
  }
  return Buffer.concat([signature, chunk('IHDR', header), chunk('IDAT', deflateSync(rows)), chunk('IEND')])
}

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const bytes = Buffer.alloc(data.length + 12)
  bytes.writeUInt32BE(data.length, 0)
  bytes.write(type, 4, 'latin1')
  data.copy(bytes, 8)
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), data.length + 8)
  return bytes
}

/** The picture of a PNG file; throws for anything else. */
export function decodePng(file: Buffer): Bitmap {
  if (!file.subarray(0, 8).equals(signature)) throw new Error('Not a PNG file')
  const chunks = new Map<string, Buffer[]>()
  for (let at = 8; at + 12 <= file.length; at += file.readUInt32BE(at) + 12) {
    const type = file.toString('latin1', at + 4, at + 8)
    chunks.set(type, [...(chunks.get(type) ?? []), file.subarray(at + 8, at + 8 + file.readUInt32BE(at))])
  }
  const header = chunks.get('IHDR')?.[0]
  if (!header || header.length < 13) throw new Error('PNG file without a header')
  const [width, height] = [header.readUInt32BE(0), header.readUInt32BE(4)]
  const [depth, colour, interlaced] = [header[8]!, header[9]!, header[12]!]
  const channels = channelsOf[colour]
  if (!width || !height || !channels) throw new Error('PNG file with a damaged header')

  const palette = chunks.get('PLTE')?.[0]
  const transparent = chunks.get('tRNS')?.[0]
  const data = inflateSync(Buffer.concat(chunks.get('IDAT') ?? []))
  const pixels = new Uint8Array(width * height * 4)
  let from = 0
  for (const [left, top, stepX, stepY] of interlaced ? adam7 : [[0, 0, 1, 1] as const]) {
    const columns = Math.ceil((width - left) / stepX)
    const rows = Math.ceil((height - top) / stepY)
    if (columns <= 0 || rows <= 0) continue
    const stride = Math.ceil((columns * channels * depth) / 8)
    if (data.length < from + (stride + 1) * rows) throw new Error('PNG file that ends early')
    const lines = unfilter(data.subarray(from, from + (stride + 1) * rows), stride, Math.max(1, (channels * depth) / 8))
    from += (stride + 1) * rows
    for (let y = 0; y < rows; y++) {
      const line = lines.subarray(y * stride, (y + 1) * stride)
      for (let x = 0; x < columns; x++) {
        const at = ((top + y * stepY) * width + left + x * stepX) * 4
        pixels.set(colourAt(line, x * channels, { depth, colour, palette, transparent }), at)
      }
    }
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

interface PixelFormat {
  depth: number
  colour: number
  palette: Buffer | undefined
  transparent: Buffer | undefined
}

function colourAt(line: Buffer, sample: number, { depth, colour, palette, transparent }: PixelFormat): number[] {
  const raw = (n: number) => {
    if (depth === 16) return line.readUInt16BE((sample + n) * 2)
    const bit = (sample + n) * depth
    return (line[bit >> 3]! >> (8 - depth - (bit & 7))) & ((1 << depth) - 1)
  }
  if (colour === 3) {
    const entry = raw(0)
    return [...(palette?.subarray(entry * 3, entry * 3 + 3) ?? [0, 0, 0]), transparent?.[entry] ?? 255]
  }
  const level = (n: number) => Math.round((raw(n) * 255) / ((1 << depth) - 1))
  const isGrey = colour === 0 || colour === 4
  const alpha =
    colour >= 4
      ? level(isGrey ? 1 : 3)
      : transparent && [0, 1, 2].slice(0, isGrey ? 1 : 3).every((n) => raw(n) === transparent.readUInt16BE(n * 2))
        ? 0
        : 255
  return isGrey ? [level(0), level(0), level(0), alpha] : [level(0), level(1), level(2), alpha]
}

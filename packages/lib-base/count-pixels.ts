/**
 * Reads a picture's size from its header: a file of 64 kB can make a decoder take gigabytes. Returns undefined for
 * anything but a PNG, JPEG, GIF or WebP file, and for an odd header that decoders may read in another way.
 */
export function countPixels(file: Uint8Array): number | undefined {
  const bytes = new DataView(file.buffer, file.byteOffset, file.byteLength)
  try {
    if (bytes.getUint32(0) === 0x89504e47) return bytes.getUint32(16) * bytes.getUint32(20)
    if (bytes.getUint16(0) === 0xffd8) return pixelsOfJpeg(bytes)
    if (textAt(bytes, 0) === 'GIF8') return pixelsOfGif(bytes)
    if (textAt(bytes, 8) === 'WEBP') return pixelsOfWebp(bytes)
  } catch (error) {
    if (!(error instanceof RangeError)) throw error // The file ends within its header.
  }
  return undefined
}

const textAt = (bytes: DataView, at: number) =>
  String.fromCharCode(...[0, 1, 2, 3].map((offset) => bytes.getUint8(at + offset)))

/** The size is in the first start-of-frame segment, of which there are 13 kinds. */
function pixelsOfJpeg(bytes: DataView): number | undefined {
  for (let at = 2; ; at += 2 + bytes.getUint16(at + 2)) {
    while (bytes.getUint16(at) === 0xffff) at++ // Any marker may be padded.
    const marker = bytes.getUint16(at)
    if (marker < 0xffc0 || (marker >= 0xffd0 && marker <= 0xffda)) return undefined
    if (marker <= 0xffcf && ![0xffc4, 0xffc8, 0xffcc].includes(marker)) {
      return bytes.getUint16(at + 5) * bytes.getUint16(at + 7)
    }
  }
}

/** The first frame may be larger than the screen that the header describes, which then grows. */
function pixelsOfGif(bytes: DataView): number | undefined {
  const flags = bytes.getUint8(10)
  let at = 13 + (flags & 0x80 ? 3 * 2 ** ((flags & 7) + 1) : 0)
  while (bytes.getUint8(at) === 0x21) {
    at += 2
    while (bytes.getUint8(at) > 0) at += 1 + bytes.getUint8(at)
    at++
  }
  if (bytes.getUint8(at) !== 0x2c) return undefined
  const [width, height] = [0, 2].map((side) => {
    const frameEnd = bytes.getUint16(at + 1 + side, true) + bytes.getUint16(at + 5 + side, true)
    return Math.max(bytes.getUint16(6 + side, true), frameEnd)
  })
  return width! * height!
}

function pixelsOfWebp(bytes: DataView): number | undefined {
  switch (textAt(bytes, 12)) {
    case 'VP8 ':
      return (bytes.getUint16(26, true) & 0x3fff) * (bytes.getUint16(28, true) & 0x3fff)
    case 'VP8L': {
      const sides = bytes.getUint32(21, true)
      return ((sides & 0x3fff) + 1) * (((sides >> 14) & 0x3fff) + 1)
    }
    case 'VP8X':
      return ((bytes.getUint32(24, true) & 0xffffff) + 1) * ((bytes.getUint32(26, true) >>> 8) + 1)
    default:
      return undefined
  }
}

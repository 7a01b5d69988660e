import type { Rectangle } from 'electron'
import { colourWidth, type VideoFrame } from './video-frame.ts'

// Integer arithmetic in one pass over blocks of 2 × 2 pixels. 1280 × 720 takes under 4 ms, in a worker thread.

/** Converts pixels (0xrrggbb) into a frame of even size. Each row of pixels is as wide as the frame. */
export function framePixels(pixels: Uint32Array, { width, height, data }: VideoFrame): void {
  let u = width * height
  let v = u + (width / 2) * (height / 2)
  for (let row = 0; row < height; row += 2) {
    let upper = row * width
    let lower = upper + width
    for (const end = lower; upper < end; upper += 2, lower += 2) {
      const a = pixels[upper]!
      const b = pixels[upper + 1]!
      const c = pixels[lower]!
      const d = pixels[lower + 1]!
      data[upper] = brightness(a)
      data[upper + 1] = brightness(b)
      data[lower] = brightness(c)
      data[lower + 1] = brightness(d)
      const red = ((a >> 16) & 255) + ((b >> 16) & 255) + ((c >> 16) & 255) + ((d >> 16) & 255)
      const green = ((a >> 8) & 255) + ((b >> 8) & 255) + ((c >> 8) & 255) + ((d >> 8) & 255)
      const blue = (a & 255) + (b & 255) + (c & 255) + (d & 255)
      data[u++] = (-38 * red - 74 * green + 112 * blue + 131584) >> 10
      data[v++] = (112 * red - 94 * green - 18 * blue + 131584) >> 10
    }
  }
}

const brightness = (pixel: number) =>
  (66 * ((pixel >> 16) & 255) + 129 * ((pixel >> 8) & 255) + 25 * (pixel & 255) + 4224) >> 8

/** Converts a part of a frame to pixels. The part's position and size must be even. */
export function readPixels({ width, height, data }: VideoFrame, part: Rectangle, pixels: Uint32Array): void {
  const colours = colourWidth(width)
  const uPlane = width * height
  const vPlane = uPlane + colours * colourWidth(height)
  for (let row = 0; row < part.height; row += 2) {
    let from = (part.y + row) * width + part.x
    let colour = ((part.y + row) >> 1) * colours + (part.x >> 1)
    let to = row * part.width
    for (const end = to + part.width; to < end; to += 2, from += 2, colour++) {
      const u = data[uPlane + colour]! - 128
      const v = data[vPlane + colour]! - 128
      const red = 409 * v - darkest
      const green = -100 * u - 208 * v - darkest
      const blue = 516 * u - darkest
      pixels[to] = pixelOf(298 * data[from]!, red, green, blue)
      pixels[to + 1] = pixelOf(298 * data[from + 1]!, red, green, blue)
      pixels[to + part.width] = pixelOf(298 * data[from + width]!, red, green, blue)
      pixels[to + part.width + 1] = pixelOf(298 * data[from + width + 1]!, red, green, blue)
    }
  }
}

const darkest = 298 * 16 - 128 // Half a step less, to round.

/** A lookup table that clamps to 0..255. For saturated colours it is five times as fast as comparing. */
const lowest = -384
const bytes = Uint8ClampedArray.from({ length: 1024 }, (_, index) => lowest + index)

const pixelOf = (light: number, red: number, green: number, blue: number) =>
  (bytes[((light + red) >> 8) - lowest]! << 16) |
  (bytes[((light + green) >> 8) - lowest]! << 8) |
  bytes[((light + blue) >> 8) - lowest]!

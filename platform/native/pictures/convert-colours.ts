import type { Rectangle } from 'electron'
import { colourWidth, type VideoFrame } from './video-frame.ts'

// Whole numbers in one pass over blocks of 2 × 2 pixels: 1280 × 720 take under 4 ms, on a thread of their own.

/** Fills a frame of even size from the desktop's pixels (0xrrggbb), each row as wide as the frame. */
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

/** Reads a part of a frame, which begins at an even point, as the desktop's pixels. */
export function readPixels(frame: VideoFrame, part: Rectangle, pixels: Uint32Array): void {
  const { width, height, data } = frame
  const colours = colourWidth(width)
  const uPlane = width * height
  const vPlane = uPlane + colours * colourWidth(height)
  for (let row = 0; row < part.height; row++) {
    const start = row * part.width
    let from = (part.y + row) * width + part.x
    let colour = ((part.y + row) >> 1) * colours + (part.x >> 1)
    for (let to = start; to < start + part.width; to += 2, from += 2, colour++) {
      const u = data[uPlane + colour]! - 128
      const v = data[vPlane + colour]! - 128
      const red = 409 * v + 128
      const green = -100 * u - 208 * v + 128
      const blue = 516 * u + 128
      pixels[to] = pixelOf(298 * (data[from]! - 16), red, green, blue)
      // In an odd width this is the next row's first pixel, which is written after it.
      pixels[to + 1] = pixelOf(298 * (data[from + 1]! - 16), red, green, blue)
    }
  }
}

const pixelOf = (light: number, red: number, green: number, blue: number) =>
  (byte((light + red) >> 8) << 16) | (byte((light + green) >> 8) << 8) | byte((light + blue) >> 8)

const byte = (value: number) => (value < 0 ? 0 : value > 255 ? 255 : value)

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
      const red = 409 * v
      const green = -100 * u - 208 * v
      const blue = 516 * u
      const rise = inverses[Math.max(red, green, blue) >> 8]!
      const fall = inverses[-Math.min(red, green, blue) >> 8]!
      pixels[to] = pixelOf(data[from]!, red, green, blue, rise, fall)
      pixels[to + 1] = pixelOf(data[from + 1]!, red, green, blue, rise, fall)
      pixels[to + part.width] = pixelOf(data[from + width]!, red, green, blue, rise, fall)
      pixels[to + part.width + 1] = pixelOf(data[from + width + 1]!, red, green, blue, rise, fall)
    }
  }
}

const whole = 1 << 16
/** Tables, because dividing and comparing take several times as long. */
const inverses = Int32Array.from({ length: 512 }, (_, value) => whole / Math.max(1, value))
const lights = Uint8ClampedArray.from({ length: 256 }, (_, value) => ((value - 16) * 255) / 219)
/** So many steps beyond a byte are simply cut off, so that a codec's noise doesn't fade pure colours. */
const slack = 2
const margin = 128
const bytes = Uint8ClampedArray.from({ length: 256 + 2 * margin }, (_, index) => index - margin)

/**
 * Four pixels share one colour, and each takes only as much of it as fits its own brightness. Cutting off what doesn't
 * fit would light up the black around coloured letters and blur them. The colour's parts are in 256ths of a step; `rise`
 * and `fall` are the inverses of the largest and the smallest.
 */
function pixelOf(luma: number, red: number, green: number, blue: number, rise: number, fall: number): number {
  const light = lights[luma]!
  const share = Math.min(whole, (255 + slack - light) * rise, (light + slack) * fall) >> 8
  const grey = (light + margin) * whole + (whole >> 1)
  return (
    (bytes[(grey + share * red) >> 16]! << 16) |
    (bytes[(grey + share * green) >> 16]! << 8) |
    bytes[(grey + share * blue) >> 16]!
  )
}

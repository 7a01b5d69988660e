import type { Bitmap } from './png.ts'

/** Scales a picture smoothly in both directions; see-through pixels don't bleed their colour. */
export function resizeBitmap(source: Bitmap, width: number, height: number): Bitmap {
  const across = resample(premultiplied(source.pixels), source.height, source.width, width, 4)
  const whole = resample(across, 1, source.height, height, width * 4)
  const pixels = new Uint8Array(whole.length)
  for (let at = 0; at < whole.length; at += 4) {
    const alpha = whole[at + 3]!
    for (let channel = 0; channel < 3; channel++) {
      pixels[at + channel] = alpha ? Math.round((whole[at + channel]! * 255) / alpha) : 0
    }
    pixels[at + 3] = Math.round(alpha)
  }
  return { width, height, pixels }
}

function premultiplied(pixels: Uint8Array): Float32Array {
  return Float32Array.from(pixels, (value, at) => (at % 4 === 3 ? value : (value * pixels[at | 3]!) / 255))
}

/** Scales each of `lines` lines from `from` to `to` points of `size` numbers, with weights that fall off linearly. */
function resample(input: Float32Array, lines: number, from: number, to: number, size: number): Float32Array {
  const output = new Float32Array(lines * to * size)
  const scale = from / to
  const reach = Math.max(1, scale)
  for (let point = 0; point < to; point++) {
    const centre = (point + 0.5) * scale - 0.5
    const first = Math.max(0, Math.ceil(centre - reach))
    const last = Math.min(from - 1, Math.floor(centre + reach))
    const weights = Array.from({ length: last - first + 1 }, (_, i) => reach - Math.abs(first + i - centre))
    const total = weights.reduce((sum, weight) => sum + weight, 0)
    for (const [i, weight] of weights.entries()) {
      for (let line = 0; line < lines; line++) {
        const source = (line * from + first + i) * size
        const target = (line * to + point) * size
        for (let n = 0; n < size; n++) output[target + n]! += (input[source + n]! * weight) / total
      }
    }
  }
  return output
}

import { expect, test } from 'vitest'
import { framePixels, readPixels } from './convert-colours.ts'
import { createVideoFrame } from './video-frame.ts'

const colours = [0x000000, 0xffffff, 0xff0000, 0x00ff00, 0x0000ff, 0x3060c0, 0x808080, 0xffcc00]

test('colours survive the way into a frame and out of a part of it', () => {
  const frame = createVideoFrame(16, 4)
  framePixels(
    Uint32Array.from({ length: 64 }, (_, index) => 0xff000000 + colours[(index % 16) >> 1]!),
    frame,
  )
  const part = { x: 2, y: 2, width: 14, height: 2 }
  const pixels = new Uint32Array(part.width * part.height)
  readPixels(frame, part, pixels)
  for (const [index, pixel] of pixels.entries()) {
    const expected = colours[1 + ((index % part.width) >> 1)]!
    for (const shift of [16, 8, 0]) {
      expect(Math.abs(((pixel >> shift) & 255) - ((expected >> shift) & 255))).toBeLessThanOrEqual(3)
    }
  }
})

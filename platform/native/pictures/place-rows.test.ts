import { expect, test } from 'vitest'
import { readPlaces, readTakenAt, writePlaces } from './place-rows.ts'
import { createVideoFrame, type VideoFrame } from './video-frame.ts'

const places = [
  { id: 0xfedcba98, x: 0, y: 32, width: 1279, height: 719 },
  { id: 7, x: 0, y: 768, width: 300, height: 200 },
]

function pictureOf(width: number): VideoFrame {
  const frame = createVideoFrame(width, 1000)
  frame.data.fill(100)
  writePlaces(frame, places, 0x12345678)
  return frame
}

test('places come out of the picture that carries them', () => {
  expect(readPlaces(pictureOf(1280))).toEqual(places)
  expect(readTakenAt(pictureOf(1280), places.length)).toBe(0x12345678)
  expect(readTakenAt(pictureOf(1280), 0)).toBe(undefined)
  expect(readPlaces(createVideoFrame(640, 360))).toEqual([])
})

test('places are read from a noisy picture of half the size, in its pixels', () => {
  const { width, height, data } = pictureOf(1280)
  const half = createVideoFrame(width / 2, height / 2)
  for (let y = 0; y < half.height; y++) {
    for (let x = 0; x < half.width; x++) {
      const noise = 80 * Math.sin(x * y)
      half.data[y * half.width + x] = Math.min(255, Math.max(0, data[2 * y * width + 2 * x]! + noise))
    }
  }
  expect(readPlaces(half)).toEqual([
    { id: 0xfedcba98, x: 0, y: 16, width: 640, height: 360 },
    { id: 7, x: 0, y: 384, width: 150, height: 100 },
  ])
  expect(readTakenAt(half, places.length)).toBe(0x12345678)
})

import { expect, onTestFinished, test, vi } from 'vitest'
import type { PixelPicture } from '../pictures/exact-picture.ts'
import { ExactDelivery } from './exact-delivery.ts'

const pictures = [1, 2, 3, 4].map((takenAt): PixelPicture => ({
  ...{ width: 640, height: 16, places: [], takenAt },
  pixels: new Uint32Array(640 * 16).fill(takenAt),
}))
const [first, second, third, fourth] = pictures as [PixelPicture, PixelPicture, PixelPicture, PixelPicture]

test('a viewer gets pictures without loss on request, and the video while they come too fast', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const delivery = new ExactDelivery()
  expect(delivery.pack(first)).toBeUndefined()
  delivery.noteShown(0)
  expect([first, second, third].map((picture) => delivery.pack(picture) !== undefined)).toEqual([true, true, false])
  expect(delivery.brings(third)).toBe(false)

  delivery.noteShown(second.takenAt)
  expect(delivery.pack(fourth)).toBeUndefined()
  vi.advanceTimersByTime(200) // It rests.
  expect(delivery.pack(fourth)).toBeDefined()
  expect(delivery.brings(fourth)).toBe(true)

  vi.advanceTimersByTime(1000)
  expect(delivery.pack(fourth, true)).toBeUndefined() // The link is too slow for it.
  expect(delivery.brings(fourth)).toBe(false)
})

import { getUserMedia } from '@orvelle/webrtc/get-user-media.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { captureDisplay, obtainDesktopStream } from './obtain-desktop-stream.ts'

const sound = { enabled: true }
vi.mock('@orvelle/webrtc/get-user-media.ts', () => ({
  getUserMedia: vi.fn(async () => ({ getAudioTracks: () => [sound] })),
}))
beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue())

const displayOf = (width: number, height: number) => {
  const bounds = { x: 10, y: 20, width, height }
  return { displayId: 7, bounds, workArea: bounds, scaleFactor: 1, spaceId: -1 }
}

test.each([
  [1920, 1080, 20],
  [1920, 1200, 10],
])('a display of %i × %i is captured silently, at %i frames per second', async (width, height, frameRate) => {
  captureDisplay.info = displayOf(width, height)
  const onSuccess = vi.fn()
  await obtainDesktopStream(onSuccess, () => expect.unreachable())
  const area = { orvelleX: 10, orvelleY: 20, orvelleWidth: width, orvelleHeight: height, width, height, displayId: 7 }
  expect(getUserMedia).toHaveBeenLastCalledWith({ audio: true, desktop: true, frameRate, ...area })
  expect(onSuccess).toHaveBeenCalledOnce()
  expect(sound.enabled).toBe(false)
})

test('without a display there is no stream', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  captureDisplay.info = displayOf(0, 0)
  const onFailure = vi.fn()
  await obtainDesktopStream(() => expect.unreachable(), onFailure)
  expect(onFailure.mock.calls).toEqual([
    [expect.objectContaining({ message: expect.stringMatching(/^Invalid display/) })],
  ])
})

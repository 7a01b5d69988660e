// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { SoundPlayer } from './sound-player.ts'

/** Begins to play only in a later task, as on a busy machine, and rejects when it is paused before that. */
class SlowAudio {
  paused = true
  #reject?: (error: Error) => void

  play(): Promise<void> {
    this.paused = false
    return new Promise((_resolve, reject) => (this.#reject = reject))
  }

  pause(): void {
    this.paused = true
    this.#reject?.(new DOMException('Interrupted by pause()', 'AbortError'))
  }
}

test('a sound that is stopped before it has begun stays silent, and that is no failure', async () => {
  const audio = new SlowAudio()
  const speakers = Promise.withResolvers<MediaDeviceInfo[]>()
  vi.stubGlobal(
    'Audio',
    vi.fn(function () {
      return audio
    }),
  )
  vi.stubGlobal('navigator', { mediaDevices: { enumerateDevices: () => speakers.promise } })
  const player = new SoundPlayer('ring.wav')

  const whileSpeakersAreSought = player.play()
  player.stop()
  speakers.resolve([])
  await whileSpeakersAreSought
  expect(audio.paused).toBe(true)

  const whileItStarts = player.play()
  await vi.waitUntil(() => !audio.paused)
  player.stop()
  await whileItStarts
  expect(audio.paused).toBe(true)
})

import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { useSpeaking } from './use-speaking.ts'

vi.useFakeTimers()

type Step = [change: { micEnabled?: boolean; volumeLevel?: number }, waitMs: number, isSpeaking: boolean]

test.each<[string, Step[]]>([
  [
    'holds for two seconds after the last sound',
    [
      [{ volumeLevel: 0 }, 1999, true],
      [{}, 1, false],
      [{ volumeLevel: 0.1 }, 300, true],
    ],
  ],
  ['ends with the microphone', [[{ micEnabled: false }, 300, false]]],
  [
    'ends although a sound between two polls fell on the end check',
    [
      [{ volumeLevel: 0 }, 1950, true],
      [{ volumeLevel: 0.1 }, 100, true],
      [{ volumeLevel: 0 }, 2000, false],
    ],
  ],
])('speaking %s', (_name, steps) => {
  const user = { micEnabled: true, volumeLevel: 0.5 }
  const tile = effectScope()
  const isSpeaking = tile.run(() => useSpeaking(() => user))!
  for (const [change, waitMs, expected] of steps) {
    Object.assign(user, change)
    vi.advanceTimersByTime(waitMs)
    expect(isSpeaking.value).toBe(expected)
  }
  tile.stop()
  expect(vi.getTimerCount()).toBe(0)
})

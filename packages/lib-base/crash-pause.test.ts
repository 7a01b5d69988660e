import { expect, onTestFinished, test, vi } from 'vitest'
import { CrashPause } from './crash-pause.ts'

test('the pause grows while a page always crashes, and starts anew once one has worked for a while', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const pause = new CrashPause()
  const pauses = [0, 100, 100, 100, 100, 100, 100, 3_600_000, 100].map((lifeMs) => {
    vi.advanceTimersByTime(lifeMs)
    const pauseMs = pause.afterCrash()
    vi.advanceTimersByTime(pauseMs)
    return pauseMs
  })
  expect(pauses).toEqual([1000, 2000, 4000, 8000, 16_000, 32_000, 60_000, 1000, 2000])
})

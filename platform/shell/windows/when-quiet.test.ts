import { cpus } from 'node:os'
import { expect, test, vi } from 'vitest'
import { whenQuiet } from './when-quiet.ts'

vi.mock('node:os')

test.each([
  ['an idle', 1, 3],
  ['a half idle', 0.5, 3],
  ['an always busy', 0, 15],
])('on %s machine, work waits until nothing has been put off for a while', async (_machine, idleShare, seconds) => {
  vi.useFakeTimers()
  vi.mocked(cpus).mockImplementation(() => {
    const idle = Date.now() * idleShare
    return [{ model: '', speed: 0, times: { user: Date.now() - idle, nice: 0, sys: 0, idle, irq: 0 } }]
  })
  const work = vi.fn()
  whenQuiet(work)
  await vi.advanceTimersByTimeAsync(2000)
  whenQuiet(work)
  await vi.advanceTimersByTimeAsync(seconds * 1000 - 1)
  expect(work).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(work).toHaveBeenCalledOnce()
})

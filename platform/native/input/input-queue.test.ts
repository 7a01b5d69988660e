import { expect, onTestFinished, test, vi } from 'vitest'
import { InputQueue, Postponed } from './input-queue.ts'

test('a member is told while their input waits for the user, when it gets through, and when all of it is dropped', async () => {
  let now = 0
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now)
  onTestFinished(() => clock.mockRestore())
  const told: string[] = []
  const queue = new InputQueue((member, delay) => told.push(`${member} ${delay}`))
  const injectAfter = (pauseAt: number) => () => {
    now += 1000
    if (now < pauseAt) throw new Postponed({ reason: 'the user types', delay: 'waiting', retryMs: 1 })
    return 'sent'
  }
  expect(await queue.add('bob', injectAfter(1000))).toBe('sent')
  expect(await queue.add('bob', injectAfter(5000))).toBe('sent')
  expect(told).toEqual(['bob waiting', 'bob waiting', 'bob over'])

  const input = [queue.add('bob', injectAfter(Infinity)), queue.add('bob', injectAfter(0))]
  expect(await Promise.all(input)).toEqual([undefined, undefined])
  expect(told.at(-1)).toBe('bob dropped')
  expect(await queue.add('bob', injectAfter(0))).toBe(undefined) // They haven't seen it yet.
  await expect.poll(() => queue.add('bob', injectAfter(0)), { timeout: 3000 }).toBe('sent')
})

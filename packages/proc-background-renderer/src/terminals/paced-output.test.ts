// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { PacedOutput } from './paced-output.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** Sends for twenty seconds as much as the links take. Each has a delay, and a rate in characters per second. */
async function sendOver(links: Record<string, { delayMs: number; perSecond: number }>) {
  const freeAt = new Map<string, number>()
  const queues: number[] = []
  let sent = ''
  const output = new PacedOutput(new Scope(), {
    uid: 't',
    guests: () => Object.keys(links),
    broadcast(frame) {
      sent += frame.data
      for (const [guest, { delayMs, perSecond }] of Object.entries(links)) {
        const now = performance.now()
        const end = Math.max(now, freeAt.get(guest) ?? 0) + (1000 * frame.data.length) / perSecond
        freeAt.set(guest, end)
        queues.push(end - now)
        if (frame.asks && perSecond > 0) setTimeout(() => output.onShown(guest, frame), end - now + delayMs)
      }
    },
  })
  let given = ''
  for (let ms = 0; ms < 20_000; ms += 10) {
    while (output.waitingLength < 50_000) {
      const data = `${given.length} `.repeat(2000)
      given += data
      output.add({ data, iframe: false, size: undefined })
    }
    await vi.advanceTimersByTimeAsync(10)
  }
  expect(given.startsWith(sent)).toBe(true)
  return { perSecond: sent.length / 20, queueMs: Math.max(...queues.slice(queues.length / 2)) }
}

test.each([
  ['a fast one', { ann: { delayMs: 20, perSecond: 10_000_000 } }, 2_000_000, 40],
  [
    'a distant one beside a fast one',
    { ann: { delayMs: 5, perSecond: 1e7 }, bob: { delayMs: 150, perSecond: 1e7 } },
    5e5,
    40,
  ],
  ['a narrow one', { ann: { delayMs: 30, perSecond: 500_000 } }, 200_000, 150],
  [
    'one that has stopped',
    { ann: { delayMs: 5, perSecond: 1e7 }, bob: { delayMs: 0, perSecond: 0 } },
    50_000,
    Infinity,
  ],
])('output fills %s without a long queue', async (_name, links, leastRate, longestQueueMs) => {
  const { perSecond, queueMs } = await sendOver(links)
  expect(perSecond).toBeGreaterThan(leastRate)
  expect(queueMs).toBeLessThanOrEqual(longestQueueMs)
})

// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TerminalLinks } from '../testing/terminal-links.ts'
import { PacedOutput } from './paced-output.ts'

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** Sends for twenty seconds as much as the links take. */
async function sendOver(guests: ConstructorParameters<typeof TerminalLinks>[0]) {
  const links = new TerminalLinks(guests, (guest, frame) => void (frame.asks && output.onShown(guest, frame)))
  let sent = ''
  const output = new PacedOutput(new Scope(), {
    uid: 't',
    guests: links.guests,
    broadcast(frame) {
      sent += frame.data
      links.broadcast(frame)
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
  return { perSecond: sent.length / 20, queueMs: Math.max(...links.queues.slice(links.queues.length / 2)) }
}

test.each([
  ['a fast one', { ann: { delayMs: 20, bytesPerSecond: 10_000_000 } }, 2_000_000, 40],
  [
    'a distant one beside a fast one',
    { ann: { delayMs: 5, bytesPerSecond: 1e7 }, bob: { delayMs: 150, bytesPerSecond: 1e7 } },
    5e5,
    40,
  ],
  ['a narrow one', { ann: { delayMs: 30, bytesPerSecond: 500_000 } }, 200_000, 150],
  [
    'one that has stopped',
    { ann: { delayMs: 5, bytesPerSecond: 1e7 }, bob: { delayMs: 0, bytesPerSecond: 0 } },
    50_000,
    Infinity,
  ],
  [
    'one that always answers too late',
    { ann: { delayMs: 5, bytesPerSecond: 1e7 }, bob: { delayMs: 2500, bytesPerSecond: 1e7 } },
    30_000,
    Infinity,
  ],
])('output fills %s without a long queue', async (_name, links, leastRate, longestQueueMs) => {
  const { perSecond, queueMs } = await sendOver(links)
  expect(perSecond).toBeGreaterThan(leastRate)
  expect(queueMs).toBeLessThanOrEqual(longestQueueMs)
})

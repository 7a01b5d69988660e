import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { UnhurriedSender } from './unhurried-sender.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A WebSocket over a link of this rate. It tells how long each part has waited for those before it. */
function openLink(bitsPerSecond: number, wayMs: number) {
  const waitsMs: number[] = []
  const messages: Buffer[] = []
  let [onPong, freeAt, message] = [(_data: Uint8Array) => {}, 0, Buffer.alloc(0)]
  const sender = new UnhurriedSender({
    bufferedAmount: 0,
    send(part, { fin }) {
      const now = performance.now()
      waitsMs.push(Math.max(0, freeAt - now))
      freeAt = Math.max(freeAt, now) + (8000 * part.length) / bitsPerSecond
      message = Buffer.concat([message, part])
      if (!fin) return
      const whole = message
      message = Buffer.alloc(0)
      setTimeout(() => messages.push(whole), freeAt + wayMs - now)
    },
    ping: (data) => void setTimeout(() => onPong(Buffer.from(data)), freeAt + 2 * wayMs - performance.now()),
    close: () => {},
    on: (_event, listener) => (onPong = listener),
  })
  return { sender, waitsMs, messages }
}

test.each([
  ['a narrow link', { bitsPerSecond: 500_000, wayMs: 40, messageBytes: 20_000, limitMs: 450, waitMs: 120 }],
  ['an uplink', { bitsPerSecond: 2_000_000, wayMs: 20, messageBytes: 100_000, limitMs: 450, waitMs: 120 }],
  [
    'a fast link over a long way',
    { bitsPerSecond: 100_000_000, wayMs: 80, messageBytes: 400_000, limitMs: 200, waitMs: 40 },
  ],
])('large messages soon arrive whole over %s, and little waits for it', (_link, expected) => {
  const { sender, waitsMs, messages } = openLink(expected.bitsPerSecond, expected.wayMs)
  const message = Uint8Array.from({ length: expected.messageBytes }, (_, index) => index % 251)
  const times = Array.from({ length: 10 }, (_, index) => {
    if (index === 3) waitsMs.length = 0 // By now it knows the link.
    const sentAt = performance.now()
    sender.send(message)
    while (messages.length === index) vi.advanceTimersToNextTimer()
    return performance.now() - sentAt
  })
  expect(messages.every((arrived) => arrived.equals(message))).toBe(true)
  expect(Math.max(...times.slice(3))).toBeLessThan(expected.limitMs)
  expect(Math.max(...waitsMs)).toBeLessThan(expected.waitMs)
})

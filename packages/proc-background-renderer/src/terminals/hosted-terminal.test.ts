// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TerminalLinks } from '../testing/terminal-links.ts'
import { HostedTerminal } from './hosted-terminal.ts'
import type { TerminalPage } from './terminal-window.ts'

const size = { width: 1600, height: 900, cols: 178, rows: 48 }
const near = { delayMs: 20, bytesPerSecond: 10_000_000 }
const distant = { delayMs: 250, bytesPerSecond: 10_000_000 }
/** 500 kbit/s. */
const narrow = { delayMs: 80, bytesPerSecond: 60_000 }
/** A coloured screen of that size. */
const screenLength = 27_000

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** A guest who is called "old" never answers. */
function hostFor(links: ConstructorParameters<typeof TerminalLinks>[0]) {
  const reports = new Map<string, (payload: unknown) => void>()
  const seen = Object.fromEntries(Object.keys(links).map((guest) => [guest, '']))
  const all = new TerminalLinks(links, (guest, frame) => {
    seen[guest] += frame.data
    if (frame.asks && guest !== 'old') terminal.onShown(guest, frame)
  })
  let printed = ''
  const page = {
    send(name: string) {
      if (name === 'take-snapshot') reports.get('iframe-data')!({ data: printed.slice(-screenLength), size })
    },
    listen: (name: string, listener: () => void) => (reports.set(name, listener), () => {}),
  }
  const terminal = new HostedTerminal(new Scope(), { uid: 't', page: page as unknown as TerminalPage, ...all })
  terminal.setShared(true)
  function print(text: string) {
    printed += text
    reports.get('pty-data')!(text)
  }
  return { print, seen }
}

test.each([
  ['a narrow link', { ann: near, bob: narrow }],
  ['an earlier version', { ann: near, bob: narrow, old: near }],
  ['a link that has stopped', { ann: near, bob: { delayMs: 0, bytesPerSecond: 0 } }],
])('a large screen that changes all the time is soon on the screen of a guest beside %s', async (_case, links) => {
  for (const [intervalMs, longestLagMs] of [
    [1000, 1000],
    [300, 2000],
    [100, 2000],
  ] as const) {
    const { print, seen } = hostFor(links)
    const printedAt: number[] = []
    let longestMs = 0
    for (let ms = 0; ms < 20_000; ms += 20) {
      if (ms % intervalMs === 0) {
        print(`${'x'.repeat(screenLength)}<${printedAt.length}>`)
        printedAt.push(ms)
      }
      await vi.advanceTimersByTimeAsync(20)
      const shown = Number(/<(\d+)>x*$/.exec(seen.ann!.slice(-2 * screenLength))?.[1] ?? -1)
      longestMs = Math.max(longestMs, ms - (printedAt[shown + 1] ?? ms))
    }
    expect(longestMs).toBeLessThan(longestLagMs)
  }
})

test.each([
  ['distant guests', { ann: near, bob: distant }],
  ['guests on a narrow link', { ann: near, bob: narrow }],
  ['a guest of an earlier version', { ann: near, old: near }],
])('a burst of 60,000 characters arrives whole at %s', async (_case, links) => {
  const { print, seen } = hostFor(links)
  for (let count = 0; count < 6; count++) print('x'.repeat(10_000))
  await vi.advanceTimersByTimeAsync(2000)
  expect(Object.values(seen).map((text) => text.length)).toEqual(Object.values(links).map(() => 60_000))
})

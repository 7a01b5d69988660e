// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { GuestTerminal } from './guest-terminal.ts'

const size = { width: 800, height: 600, cols: 87, rows: 31 }
const request = { event: 'PAIRSHELL_IFRAME_EVENT', uid: 't' }
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

function openTerminal() {
  const scope = new Scope()
  const sent: PeerMessage[] = []
  const shown: unknown[] = []
  const fitWindow = vi.fn(async () => {})
  let type = (_text: string) => {}
  const terminal = new GuestTerminal(scope, {
    uid: 't',
    size,
    fitWindow,
    host: { send: (message) => void sent.push(message) },
    page: {
      send: (name, ...[data]) => void shown.push(name === 'pty-data' ? data : name),
      listen(name, listener) {
        if (name === 'input-data') type = listener as typeof type
        return () => {}
      },
    },
  })
  function receive(generation: number, sequenceNumber: number, fields?: Partial<PeerMessage<'PAIRSHELL_PTY_EVENT'>>) {
    const frame = { event: 'PAIRSHELL_PTY_EVENT', uid: 't', data: 'text', iframe: false, size } as const
    terminal.receive({ ...frame, generation, sequenceNumber, ...fields })
  }
  return { scope, sent, shown, fitWindow, receive, type: (text: string) => type(text) }
}

test.each([
  ['the next frame', 3, 8, false, true],
  ['a frame after a gap', 3, 10, false, false],
  ['the start of the next generation', 4, 0, false, true],
  ['the start of a later generation', 5, 0, false, false],
  ['a snapshot of a later generation', 5, 0, true, true],
  ['a snapshot of an earlier generation', 1, 0, true, true],
])('after frame 3.7, %s is shown and its numbers are judged', async (_case, generation, number, iframe, isAccepted) => {
  const { sent, shown, receive } = openTerminal()
  receive(3, 7, { iframe: true, data: '' })
  await pass(1000)
  expect([sent.splice(0), shown.splice(0)]).toEqual([[request], ['']])

  receive(generation, number, { iframe })
  await pass(1000)
  expect(shown).toEqual(iframe ? ['clear-pty', 'text'] : ['text'])
  expect(sent.splice(0)).toEqual(isAccepted ? [] : [request])
  if (isAccepted) receive(generation, number + 1)
  else receive(3, 8)
  await pass(1000)
  expect(sent).toEqual([])
})

test('a snapshot that comes in parts is shown as a whole, and one that begins anew takes its place', () => {
  const { shown, receive } = openTerminal()
  receive(1, 0, { iframe: true, data: 'old', continues: true })
  receive(2, 0, { iframe: true, data: 'first ', continues: true, asks: true })
  receive(2, 1, { data: 'second ', continues: true })
  expect(shown.splice(0)).toEqual(['tell-when-shown'])
  receive(2, 2, { data: 'third' })
  receive(2, 3, { data: 'output' })
  expect(shown).toEqual(['clear-pty', 'first second third', 'output'])
})

test('a long paste leaves in pieces of whole characters, before the next key', () => {
  const { sent, type } = openTerminal()
  const paste = `-${'🚀'.repeat(50_000)}`
  for (const text of [paste, 'q']) type(text)
  const pieces = sent.map((message) => (message as PeerMessage<'PAIRSHELL_USER_INPUT_EVENT'>).data)
  expect(pieces.join('')).toBe(`${paste}q`)
  expect(pieces.at(-1)).toBe('q')
  for (const piece of pieces) expect([piece.length < 40_000, piece.isWellFormed()]).toEqual([true, true])
})

test('a request leaves after one second although frames keep going missing, and not after the close', async () => {
  const { scope, sent, receive } = openTerminal()
  for (let count = 0; count < 5; count++) {
    expect(sent).toEqual([])
    receive(2, 100 + count)
    await pass(200)
  }
  expect(sent).toEqual([request])
  receive(2, 200)
  await pass(500)
  scope.end()
  await pass(1000)
  expect(sent).toEqual([request])
})

test('frames are shown at once in their grid, and the window follows the latest size, also after a failure', async () => {
  const { shown, fitWindow, receive } = openTerminal()
  const fit = Promise.withResolvers<void>()
  fitWindow.mockReturnValueOnce(fit.promise)
  const [wide, wider, widest] = [900, 1000, 1100].map((width) => ({ ...size, width }))
  receive(1, 0, { iframe: true, data: 'screen', size: wide })
  await pass()
  receive(1, 1, { data: 'more', size: wider })
  receive(1, 2, { data: 'last', size: widest })
  expect(shown).toEqual(['resize-pty', 'clear-pty', 'screen', 'resize-pty', 'more', 'resize-pty', 'last'])
  fit.reject(new Error('No display'))
  await pass()
  expect(fitWindow.mock.calls).toEqual([[wide], [widest]])
})

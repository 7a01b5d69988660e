import { guardEmulator } from '@orvelle/lib-base/guard-emulator.ts'
import headless from '@xterm/headless'
import { expect, test, vi } from 'vitest'

function startEmulator() {
  const terminal = new headless.Terminal({ cols: 12, rows: 4, allowProposedApi: true, logLevel: 'off' })
  const onError = vi.fn()
  guardEmulator(terminal, onError)
  const { active } = terminal.buffer
  async function screenAfter(text: string): Promise<string[]> {
    await new Promise<void>((resolve) => terminal.write(text, resolve))
    return [0, 1, 2, 3].map((row) => active.getLine(active.baseY + row)!.translateToString(true))
  }
  return { terminal, onError, screenAfter }
}

const lines = '1\r\n2\r\n3\r\n4\x1b[2H'

test.each([
  ['insert lines', `${lines}\x1b[999999999L`, ['1', '', '', '']],
  ['delete lines', `${lines}\x1b[999999999M`, ['1', '', '', '']],
  ['scroll up', `${lines}\x1b[999999999S`, ['', '', '', '']],
  ['scroll down', `${lines}\x1b[999999999T`, ['', '', '', '']],
  ['tab forward', '\x1b[999999999Ix', ['           x', '', '', '']],
  ['tab backward', 'abc\x1b[999999999Zx', ['xbc', '', '', '']],
  ['repeat', 'x\x1b[999999999b', [...Array(3).fill('x'.repeat(12)), 'x']],
  ['scroll by a few', `${lines}\x1b[2T`, ['', '', '1', '2']],
  ['erase up to the last cell', `${lines}\x1b[999;999H\x1b[1J`, ['', '', '', '']],
  ['erase the unprotected up to the last cell', `${lines}\x1b[999;999H\x1b[?1J`, ['', '', '', '']],
  ['erase up to another cell', `${lines}\x1b[1J`, ['', '', '3', '4']],
])('the command to %s ends soon and has its full effect', async (_case, text, expected) => {
  const { onError, screenAfter } = startEmulator()
  expect(await screenAfter(text)).toEqual(expected)
  expect(onError).not.toHaveBeenCalled()
})

test('the cursor stands where the shell believes it, also after emojis', async () => {
  const { screenAfter } = startEmulator()
  expect(await screenAfter('✨ 🚀x\x1b[6Dy')).toEqual(['y  🚀x', '', '', ''])
})

test('output goes on after an exception in the emulator', async () => {
  const { terminal, onError, screenAfter } = startEmulator()
  const error = new Error('Unforeseen')
  terminal.parser.registerCsiHandler({ final: '~' }, () => {
    throw error
  })
  await screenAfter('before\x1b[5~lost')
  expect(await screenAfter(' after')).toEqual(['before after', '', '', ''])
  expect(onError).toHaveBeenCalledExactlyOnceWith(error)
})

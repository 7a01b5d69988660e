import { setTimeout as sleep } from 'node:timers/promises'
import headless from '@xterm/headless'
import { expect, test } from 'vitest'
import { ScreenMirror } from './screen-mirror.ts'

const grid = { cols: 12, rows: 5 }

async function screenAfter(output: string) {
  const terminal = new headless.Terminal({ ...grid, allowProposedApi: true })
  await new Promise<void>((resolve) => terminal.write(output, resolve))
  const { active } = terminal.buffer
  const lines = Array.from({ length: grid.rows }, (_, row) => active.getLine(active.baseY + row)!)
  const cells = lines.map((line) =>
    Array.from({ length: grid.cols }, (_, x) => {
      const cell = line.getCell(x)!
      const text = cell.getChars().trim()
      return `${text}/${text && cell.getFgColor()}/${cell.getBgColor()}`
    }).join(' '),
  )
  return { cells, type: active.type, cursor: [active.cursorX, active.cursorY], modes: terminal.modes }
}

function startMirror(): ScreenMirror {
  return new ScreenMirror(grid, (error) => {
    throw error
  })
}

function snapshotAfter(...chunks: string[]): Promise<string> {
  const mirror = startMirror()
  for (const chunk of chunks) mirror.write(chunk, () => {})
  return new Promise((resolve) => mirror.takeSnapshot(resolve))
}

test.each([
  ['colours and wide characters', ['\x1b[31m日本語\x1b[0m é\r\n\x1b[44mblue'], ' on'],
  ['a screen that has scrolled', ['1\r\n2\r\n3\r\n4\r\n5\r\n6\r\n7\r\n'], '8\r\n9'],
  ['a full-screen program', ['$ vi\r\n\x1b[?1049h\x1b[?1h\x1b[Hplain\x1b[3;2H\x1b[32mgreen'], '!'],
  ['the end of a full-screen program', ['$ vi\r\n\x1b[?1049h\x1b[H\x1b[32mgreen'], '\x1b[?1049l$ '],
  ['a coloured background', ['\x1b[?1049h\x1b[44m\x1b[2J\x1b[Hmenu\x1b[0m'], ''],
  ['a line that is about to wrap', ['123456789012'], '3'],
  ['a scroll region', ['\x1b[5;1Hstatus\x1b[1;4r\x1b[4;1Hlast'], '\r\nnext\r\nmore'],
  ['the rest of a wrapped line below an emptied row', ['123456789012345\x1b[H\x1b[K\x1b[3Hx'], ''],
  ['a wrapped row with an erased start', ['123456789012345\x1b[2H\x1b[2X'], ''],
  ['a saved cursor', ['ab\x1b[31m\x1b7\x1b[m\r\ncd'], '\x1b8red'],
  ['a saved cursor under a full-screen program', ['ab\x1b7\r\ncd\x1b[?47hvi'], '\x1b[?47l\x1b8c'],
  ['lines that are being drawn', ['\x1b(0lqq'], 'qqk'],
  ['a cursor left of a full line', ['\x1b[3;1H123456789012\x1b[2;4H'], 'x'],
  ['a sequence that is cut twice', ['a\x1b[3', '1;4'], '2mb'],
  ['a picture that is cut twice', ['a\x1bPq#0', '~'.repeat(5000)], '#1~\x1b\\b'],
  ['a long copy that is cut', [`a\x1b]52;c;${'QUJD'.repeat(2000)}`], 'QUJD\x07b'],
])('a guest who starts from a snapshot of %s goes on like the host', async (_case, chunks, later) => {
  expect(await screenAfter((await snapshotAfter(...chunks)) + later)).toEqual(
    await screenAfter(chunks.join('') + later),
  )
})

test('a snapshot tells whether the cursor shows, and the form of mouse reports', async () => {
  expect(await snapshotAfter('\x1b[?25l\x1b[?1000;1006h')).toContain('\x1b[?25l\x1b[?1006h')
  const shown = await snapshotAfter('\x1b[?25l\x1b[?1006h', '\x1b[?25h\x1b[?1006l')
  expect(shown).toContain('\x1b[?25h')
  expect(shown).not.toContain('1006')
})

test('other work goes on while a long chunk is parsed, and a snapshot waits for its end', async () => {
  const mirror = startMirror()
  const events: string[] = []
  mirror.write(`${'\x1b[5T'.repeat(100_000)}end`, () => events.push('output'))
  await sleep(1)
  expect(events).toEqual([])
  await new Promise<void>((resolve) => mirror.takeSnapshot((text) => resolve(void events.push(text))))
  expect(events).toEqual(['output', expect.stringContaining('end')])
})

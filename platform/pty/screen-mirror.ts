import { guardEmulator } from '@orvelle/lib-base/guard-emulator.ts'
import serialize from '@xterm/addon-serialize'
import headless from '@xterm/headless'

export interface Grid {
  cols: number
  rows: number
}

/** The emulator lets other work run between two pieces, never within one. */
const pieceLength = 1000
const alternateScreen = '\x1b[?1049h'
const [saveCursor, restoreCursor] = ['\x1b7', '\x1b8']
const defaultBackground = '49'
const cursorVisible = 25
const sgrMouseReports = 1006
/** The start of a control sequence, a title or a choice of character set, at the very end of a string. */
// eslint-disable-next-line no-control-regex
const unfinishedSequence = /\x1b(\[[0-?]*[ -/]*|\][^\x07\x1b]{0,4096}|[ -/]*)$/

/** An emulator without a window, which knows what the shell's screen shows. Its answers to queries go nowhere. */
export class ScreenMirror {
  readonly #terminal: headless.Terminal
  readonly #serializer = new serialize.SerializeAddon()
  /** The serializer leaves out these modes and the scroll region, and full-screen programs rely on them. */
  readonly #modes = new Map<number, 'h' | 'l'>()
  #scrollRegion: string | undefined
  readonly #onError: (error: unknown) => void
  #unfinished = ''

  constructor(grid: Grid, onError: (error: unknown) => void) {
    this.#onError = onError
    this.#terminal = new headless.Terminal({ ...grid, allowProposedApi: true, logLevel: 'off' })
    guardEmulator(this.#terminal, onError)
    this.#terminal.loadAddon(this.#serializer)
    this.#watchModes()
  }

  /** Calls back when the screen has taken the text, before any later call has an effect. */
  write(text: string, onTaken: () => void): void {
    for (let start = 0; start < text.length; start += pieceLength) {
      this.#terminal.write(text.slice(start, start + pieceLength))
    }
    this.#inTurn(() => {
      this.#unfinished = unfinishedSequence.exec(this.#unfinished + text)?.[0] ?? ''
      onTaken()
    })
  }

  resize({ cols, rows }: Grid): void {
    this.#inTurn(() => {
      if (cols === this.#terminal.cols && rows === this.#terminal.rows) return
      this.#terminal.resize(cols, rows)
      this.#scrollRegion = undefined
    })
  }

  /** Calls back with a string that puts a freshly reset emulator of the same size into this state. */
  takeSnapshot(onTaken: (snapshot: string) => void): void {
    this.#inTurn(() => onTaken(this.#serialize()))
  }

  /** Runs the step once the emulator has parsed what it was given before. An exception would stop the emulator. */
  #inTurn(step: () => void): void {
    this.#terminal.write('', () => {
      try {
        step()
      } catch (error) {
        this.#onError(error)
      }
    })
  }

  #serialize(): string {
    const { cursorX, cursorY } = this.#terminal.buffer.active
    // The serializer lets the current colours run into the alternate screen.
    const screen = this.#serializer.serialize({ scrollback: 0 }).replace(alternateScreen, `\x1b[0m${alternateScreen}`)
    const modes = [...this.#modes].map(([mode, state]) => `\x1b[?${mode}${state}`).join('')
    const region = this.#scrollRegion ? `\x1b[${this.#scrollRegion}r` : ''
    // A region moves the cursor home, and the serializer misplaces it after a full line. No move reaches a pending wrap.
    const cursor = region || cursorX < this.#terminal.cols ? `\x1b[${cursorY + 1};${cursorX + 1}H` : ''
    return screen + this.#blankRowsAtBottom() + modes + region + cursor + this.#unfinished
  }

  /** The serializer stops at the last row with text, although the rows below it may have a colour. */
  #blankRowsAtBottom(): string {
    const { rows, cols, buffer } = this.#terminal
    let painted = ''
    for (let row = rows - 1; row >= 0; row--) {
      const line = buffer.active.getLine(buffer.active.baseY + row)!
      if (line.translateToString(true)) break
      const backgrounds = Array.from({ length: cols }, (_, x) => backgroundOf(line.getCell(x)!))
      if (backgrounds.every((colour) => colour === defaultBackground)) continue
      painted += `\x1b[${row + 1}H${backgrounds.map((colour) => `\x1b[0;${colour}m `).join('')}`
    }
    return painted && `${saveCursor}${painted}${restoreCursor}`
  }

  /** Each handler returns false, so the emulator still carries out the sequence. */
  #watchModes(): void {
    const { parser, buffer } = this.#terminal
    for (const final of ['h', 'l'] as const) {
      parser.registerCsiHandler({ prefix: '?', final }, (modes) => {
        for (const mode of [cursorVisible, sgrMouseReports]) if (modes.includes(mode)) this.#modes.set(mode, final)
        return false
      })
    }
    parser.registerCsiHandler({ final: 'r' }, (margins) => {
      this.#scrollRegion = margins.some(Boolean) ? margins.join(';') : undefined
      return false
    })
    parser.registerEscHandler({ final: 'c' }, () => {
      this.#modes.clear()
      this.#scrollRegion = undefined
      return false
    })
    buffer.onBufferChange(() => (this.#scrollRegion = undefined))
  }
}

function backgroundOf(cell: headless.IBufferCell): string {
  const colour = cell.getBgColor()
  if (cell.isBgRGB()) return `48;2;${colour >> 16};${(colour >> 8) & 0xff};${colour & 0xff}`
  return cell.isBgPalette() ? `48;5;${colour}` : defaultBackground
}

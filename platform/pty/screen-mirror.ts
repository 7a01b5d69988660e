import serialize from '@xterm/addon-serialize'
import headless from '@xterm/headless'

export interface Grid {
  cols: number
  rows: number
}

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
  #unfinished = ''

  constructor(grid: Grid) {
    this.#terminal = new headless.Terminal({ ...grid, allowProposedApi: true, logLevel: 'off' })
    this.#terminal.loadAddon(this.#serializer)
    this.#watchModes()
  }

  get parser(): headless.IParser {
    return this.#terminal.parser
  }

  /** Calls back in the same step in which the screen takes the text, so no snapshot falls between the two. */
  write(text: string, onTaken: () => void): void {
    this.#terminal.write(text, () => {
      this.#unfinished = unfinishedSequence.exec(this.#unfinished + text)?.[0] ?? ''
      onTaken()
    })
  }

  resize({ cols, rows }: Grid): void {
    if (cols === this.#terminal.cols && rows === this.#terminal.rows) return
    this.#terminal.resize(cols, rows)
    this.#scrollRegion = undefined
  }

  /** A string that puts a freshly reset emulator of the same size into this state, ready for the next output. */
  snapshot(): string {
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

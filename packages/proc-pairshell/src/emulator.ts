import { guardEmulator } from '@orvelle/lib-base/guard-emulator.ts'
import { latinKey } from '@orvelle/lib-base/latin-key.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { Terminal } from '@xterm/xterm'
import './emulator.css'

declare global {
  /** For developer tools and end-to-end tests. */
  var emulator: Terminal | undefined
}

/** What the emulator keeps to itself. */
interface Internals {
  scrollLines(count: number, ...more: unknown[]): void
  _keyDownSeen: boolean
  _keyPressHandled: boolean
  _compositionHelper: { _isSendingComposition: boolean }
}

const fontFamily = "'FiraCode Nerd Font', monospace"
const hyperlinkCommand = 8

const logger = rootLogger.namespace('pairshell-renderer')

/** The emulator takes output from the start, before it has a place on the page. */
export function createEmulator(): Terminal {
  const terminal = new Terminal({ fontFamily, logLevel: 'off' })
  guardEmulator(terminal, (error) => logger.report('The terminal emulator has failed', error))
  keepDisplay(terminal)
  // A link stays plain text. A click on one would open a browser's question, which stops the page and so the output.
  terminal.parser.registerOscHandler(hyperlinkCommand, () => true)
  terminal.attachCustomKeyEventHandler((event) => !isTakenByInputMethod(terminal, event) && !copiesOrPastes(event))
  return (globalThis.emulator = terminal)
}

/**
 * For a moment after a reset, the emulator knows no height of its rows. A scroll event then asks for a scroll by `NaN`
 * lines, after which nothing is drawn until the next line feed at the bottom.
 */
function keepDisplay(terminal: Terminal): void {
  const core = internalsOf(terminal)
  const scrollLines = core.scrollLines.bind(core)
  core.scrollLines = (count, ...more) => {
    if (!Number.isNaN(count)) scrollLines(count, ...more)
  }
}

/**
 * Dead keys and input methods deliver text in place of keys. The emulator would read it from its field a moment after
 * the key, when the next ones have overtaken it. Now it takes the text as if no key had been pressed, which is at once.
 */
function isTakenByInputMethod(terminal: Terminal, { key }: KeyboardEvent): boolean {
  if (key !== 'Process') return false
  Object.assign(internalsOf(terminal), { _keyDownSeen: false, _keyPressHandled: false } satisfies Partial<Internals>)
  return true
}

/** The same for text that has been composed, such as an accented letter. */
function typeComposedText(terminal: Terminal): void {
  terminal.textarea!.addEventListener('compositionend', ({ data }) => {
    internalsOf(terminal)._compositionHelper._isSendingComposition = false
    terminal.input(data)
  })
}

const internalsOf = (terminal: Terminal) => (terminal as unknown as { _core: Internals })._core

/**
 * Ctrl+Shift+C and Ctrl+Shift+V, as in any terminal. Left to the application menu, the first would open the chat.
 */
function copiesOrPastes(event: KeyboardEvent): boolean {
  if (!event.ctrlKey || !event.shiftKey || event.altKey || !/^[cv]$/i.test(latinKey(event))) return false
  event.stopPropagation() // Chromium pastes by itself, but would open its developer tools in place of a copy.
  if (event.type === 'keydown' && /c/i.test(latinKey(event))) {
    event.preventDefault()
    document.execCommand('copy')
  }
  return true
}

/** The emulator measures its cells once, so it waits for the font. */
export async function showEmulator(terminal: Terminal, root: HTMLElement): Promise<void> {
  await logger.warnIfFails(
    'Failed to load the terminal font',
    Promise.all(['normal', 'bold'].map((weight) => document.fonts.load(`${weight} 1em ${fontFamily}`))),
  )
  terminal.open(root)
  typeComposedText(terminal)
  terminal.focus()
}

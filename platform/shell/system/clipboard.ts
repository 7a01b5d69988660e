import { EventEmitter } from 'node:events'
import type { Clipboard as ElectronClipboard } from 'electron'
import { type Formats, Selection } from '../x11/selection.ts'
import type { XDisplay } from '../x11/x-display.ts'

const utf8 = 'UTF8_STRING'

/**
 * On X11 only the program that copied something can give it out, and that takes a conversation. So the text is fetched
 * at each change of owner and read from here; the other formats are fetched on request. The event "taken" says that
 * another program has fetched what we wrote, and "copied" that one has written something itself, or `writeText` has.
 */
export class Clipboard
  extends EventEmitter<{ taken: []; copied: [] }>
  implements Pick<ElectronClipboard, 'readText' | 'writeText'>
{
  #text = ''
  #selection?: Selection

  /** Whether what it holds was written by us or by the program of that window. */
  isFrom(window: number): boolean {
    return !this.#selection || this.#selection.isOurs || this.#selection.isFrom(window)
  }

  readText(): string {
    return this.#text
  }

  writeText(text: string): void {
    this.writeFormats(textFormats(text))
    this.emit('copied')
  }

  /** Everything that the clipboard holds: text, HTML, RTF, a picture, files and whatever else has a media type. */
  async readFormats(): Promise<Formats> {
    const names = worthKeeping((await this.#selection?.listFormats()) ?? [])
    const formats = new Map(this.#text ? textFormats(this.#text) : [])
    for (const name of names) {
      const data = formats.get(name) ?? (await this.#selection?.read(name))
      if (data) formats.set(name, data)
    }
    return formats
  }

  /** Replaces all that the clipboard holds; with `unlessChanged`, nothing that we don't know of yet. */
  writeFormats(formats: Formats, { unlessChanged = false } = {}): void {
    this.#text = formats.get(utf8)?.toString() ?? ''
    this.#selection?.own(formats, { unlessChanged })
  }

  /** Connects to the X clipboard and publishes any text that was written before. */
  async connect(x: XDisplay): Promise<void> {
    const selection = await Selection.open(x, 'CLIPBOARD')
    this.#selection = selection
    const fetchText = async () => {
      const text = await selection.read(utf8)
      if (!selection.isOurs) this.#text = text?.toString() ?? ''
    }
    selection.on('owner-changed', () => {
      this.emit('copied')
      void fetchText()
    })
    selection.on('taken', () => this.emit('taken'))
    if (this.#text) this.writeText(this.#text)
    else void fetchText()
  }
}

/** A plain text under all names by which programs ask for it. */
export function textFormats(text: string): Formats {
  const data = Buffer.from(text)
  return new Map([
    [utf8, data],
    ['text/plain;charset=utf-8', data],
    ['STRING', Buffer.from(text, 'latin1')],
  ])
}

/** Other names are commands or bookkeeping. Programs offer a picture in a dozen encodings and make each on request. */
function worthKeeping(names: string[]): string[] {
  const hasPng = names.includes('image/png')
  const isSpareEncoding = (name: string) => hasPng && /^image\/(?!png|svg)/.test(name)
  return names.filter((name) => /\/|^x-/.test(name) && !isSpareEncoding(name))
}

export const clipboard = new Clipboard()

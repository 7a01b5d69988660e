import type { Clipboard as ElectronClipboard } from 'electron'
import { ask, type XDisplay } from '../x11/x-display.ts'

const selectionNotify = 31 // XFixes gives its own notice the same name
const wholeProperty = 0x1fffffff
const replace = 0
const append = 2
const maxRequestBytes = 200_000

/**
 * The clipboard's plain text. On X11 only the program that copied a text can give it out, and it takes a conversation;
 * so the text is fetched at each change of owner, and read from here.
 */
export class Clipboard implements Pick<ElectronClipboard, 'readText' | 'writeText'> {
  #text = ''
  #claim: (() => void) | undefined

  readText(): string {
    return this.#text
  }

  writeText(text: string): void {
    this.#text = text
    this.#claim?.()
  }

  /** Joins the display's clipboard. A text that was written before goes there now. */
  async connect({ client: X, root, extensions }: XDisplay): Promise<void> {
    const names = ['CLIPBOARD', 'UTF8_STRING', 'text/plain;charset=utf-8', 'TARGETS', 'INCR', 'ORVELLE_CLIPBOARD']
    const atoms = await Promise.all(names.map((name) => ask<number>((answer) => X.InternAtom(false, name, answer))))
    const [selection, utf8, plain, targets, inPieces, property] = atoms as [
      number,
      number,
      number,
      number,
      number,
      number,
    ]
    const { ATOM: atomType, STRING: latin1 } = X.atoms as { ATOM: number; STRING: number }
    const textTypes = [utf8, plain, latin1]
    const window = X.AllocID()
    X.CreateWindow(window, root, 0, 0, 1, 1, 0, 0, 0, 0, { eventMask: X.eventMask['PropertyChange'] })

    const give = ({ requestor, target, property: place, time }: X11Event) => {
      const name = place || target // Old programs leave the place open.
      const isKnown = target === targets || textTypes.includes(target)
      if (target === targets) X.ChangeProperty(replace, requestor, name, atomType, 32, [targets, ...textTypes])
      else if (isKnown) {
        const bytes = Buffer.from(this.#text, target === latin1 ? 'latin1' : 'utf8')
        X.ChangeProperty(replace, requestor, name, target, 8, bytes.subarray(0, maxRequestBytes))
        for (let at = maxRequestBytes; at < bytes.length; at += maxRequestBytes) {
          X.ChangeProperty(append, requestor, name, target, 8, bytes.subarray(at, at + maxRequestBytes))
        }
      }
      const notice = { name: 'SelectionNotify', time, requestor, selection, target, property: isKnown ? name : 0 }
      X.SendEvent(requestor, 0, 0, notice)
    }

    /** Long texts come in pieces, the last one empty. */
    let pieces: Buffer[] | undefined
    const take = async () => {
      const { type, data } = await ask<{ type: number; data: Buffer }>((answer) =>
        X.GetProperty(1, window, property, 0, 0, wholeProperty, answer),
      )
      if (type === inPieces) pieces = []
      else if (pieces && data.length) pieces.push(data)
      else if (type) {
        this.#text = Buffer.concat(pieces ?? [data]).toString()
        pieces = undefined
      }
    }

    const request = () => X.ConvertSelection(window, selection, utf8, property, 0)
    X.on('event', (event) => {
      if (event.name === 'SelectionRequest' && event.owner === window) give(event)
      else if (event.name === 'PropertyNotify' && event.wid === window && event.state === 0 && pieces) void take()
      else if (event.name !== 'SelectionNotify') return
      else if (event.type === selectionNotify && event.requestor === window) {
        pieces = undefined
        if (event.property) void take()
        else this.#text = ''
      } else if (event.selection === selection && event.owner !== window) {
        if (event.owner) request()
        else this.#text = ''
      }
    })
    extensions.fixes.SelectSelectionInput(window, selection, 0b111)
    this.#claim = () => X.SetSelectionOwner(window, selection, 0)
    if (this.#text) this.#claim()
    else request()
  }
}

export const clipboard = new Clipboard()

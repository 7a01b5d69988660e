import type { KeyInput } from '@orvelle/lib-ipc/contracts/pair-window-channels.ts'

type KeyEvent = Omit<KeyInput, 'isComposed'> & Pick<KeyboardEvent, 'repeat' | 'isComposing' | 'preventDefault'>
type SendKey = (name: 'onkeydown' | 'onkeyup', key: KeyInput) => void

const unknownKey = '\0'

/** Keys that only steer an input method. */
const ignoredKeys = new Set([
  'AllCandidates',
  'Alphanumeric',
  'CodeInput',
  'Compose',
  'Convert',
  'Dead',
  'FinalMode',
  'GroupFirst',
  'GroupLast',
  'GroupNext',
  'GroupPrevious',
  'ModeChange',
  'NextCandidate',
  'NonConvert',
  'PreviousCandidate',
  'Process',
  'SingleCandidate',
])

/**
 * Turns the events of a text input into presses and releases. The press of a character is held back until the input
 * is about to take it, because an input method may claim it and deliver other text later.
 */
export class KeyInputProcessor {
  readonly #send: SendKey
  #pendingKeyDowns: KeyInput[] = []
  /** Composed characters whose releases go out with the next key release. */
  readonly #composed: KeyInput[] = []
  /** The codes of the keys whose press was sent and whose release wasn't. */
  readonly #pressed = new Set<string>()

  constructor(send: SendKey) {
    this.#send = send
  }

  onKeyDown(event: KeyEvent): void {
    // Where Alt+Shift switches the layout, the sharer would take Alt alone for the way to a menu.
    if (event.isComposing || (ignoredKeys.has(event.key) && !event.altKey)) return
    const isCommand = [...event.key].length > 1 || event.ctrlKey || event.metaKey
    // The key is meant for the shared window: it must not move the focus here or trigger a menu shortcut.
    if (isCommand) event.preventDefault()
    if (event.repeat) this.#pressOldest()
    if (isCommand || event.repeat) this.#press(keyInput(event))
    else this.#pendingKeyDowns.push(keyInput(event))
  }

  onBeforeInput({ isComposing, data }: Pick<InputEvent, 'isComposing' | 'data'>): void {
    if (isComposing) this.#pendingKeyDowns.shift()
    else this.#pressOldest(data)
  }

  onCompositionStart(): void {
    this.#pendingKeyDowns = []
  }

  onCompositionEnd({ data }: Pick<CompositionEvent, 'data'>): void {
    for (const character of [...data].map(composedInput)) {
      this.#composed.push(character)
      this.#send('onkeydown', character)
    }
  }

  onKeyUp(event: KeyEvent): void {
    if (event.isComposing) return
    // A letter typed with Alt inserts no text, so its press is still waiting.
    for (const key of this.#pendingKeyDowns.splice(0)) this.#press(key)
    const composed = this.#composed.splice(0)
    for (const character of composed) this.#send('onkeyup', character)
    const wasPressed = this.#pressed.delete(event.code)
    if (wasPressed || composed.length === 0) this.#send('onkeyup', keyInput(event))
  }

  #pressOldest(text?: string | null): void {
    const key = this.#pendingKeyDowns.shift()
    // A program that types for the user borrows a key of which the page knows only the text.
    if (key) this.#press(key.key === unknownKey && text ? { ...key, key: text } : key)
  }

  #press(key: KeyInput): void {
    this.#pressed.add(key.code)
    this.#send('onkeydown', key)
  }
}

function keyInput({ key, code, metaKey, shiftKey, ctrlKey, altKey }: KeyEvent): KeyInput {
  return { key, code, metaKey, shiftKey, ctrlKey, altKey, isComposed: false }
}

function composedInput(key: string): KeyInput {
  return { key, code: key, metaKey: false, shiftKey: false, ctrlKey: false, altKey: false, isComposed: true }
}

import type { Selection } from '@orvelle/shell/x11/selection.ts'

const utf8 = 'UTF8_STRING'
const nothing = Buffer.alloc(0)
/** How long a busy program may take to tell what is marked there. The user's next key can wait for it. */
const patienceMs = 200

/** What is marked on the desktop, and pasted by the middle button. Members paste only what they have marked themselves. */
export class MarkedText {
  readonly #selection: Selection
  #isMembers = false
  /** What the user has marked, while it is hidden from the members. */
  #hidden?: Buffer

  constructor(selection: Selection, isWithMember: () => boolean) {
    this.#selection = selection
    selection.on('owner-changed', () => {
      this.#isMembers = isWithMember()
      this.#hidden = undefined
    })
  }

  /** Call before a member may paste it. */
  async hide(): Promise<void> {
    if (this.#isMembers || this.#hidden) return
    const { changedAt } = this.#selection
    const text = await this.#selection.read(utf8, patienceMs)
    if (this.#selection.changedAt !== changedAt) return this.hide() // It can be a member's now.
    this.#selection.own(new Map([[utf8, nothing]]))
    this.#hidden = text ?? nothing
  }

  /** Call when the user comes back. */
  giveBack(): void {
    if (this.#hidden) this.#selection.own(new Map([[utf8, this.#hidden]]), { unlessChanged: true })
    this.#hidden = undefined
  }
}

const longestPauseMs = 700

/** Finds entries by the letters that a user types without a pause. */
export class TypeAhead {
  #text = ''
  #lastKeyAt = -Infinity

  isGoingOn(event: KeyboardEvent): boolean {
    return event.timeStamp - this.#lastKeyAt < longestPauseMs
  }

  /** The place of the next name that begins with what was typed, or -1; one letter again and again goes on and on. */
  find(event: KeyboardEvent, names: string[], current: number): number {
    this.#text = (this.isGoingOn(event) ? this.#text : '') + event.key.toLowerCase()
    this.#lastKeyAt = event.timeStamp
    const isOneLetter = new Set(this.#text).size === 1
    const wanted = isOneLetter ? this.#text[0]! : this.#text
    const first = Math.max(0, isOneLetter ? current + 1 : current)
    const fits = (name: string) => name.toLowerCase().startsWith(wanted)
    const next = names.findIndex((name, i) => i >= first && fits(name))
    return next < 0 ? names.findIndex(fits) : next
  }
}

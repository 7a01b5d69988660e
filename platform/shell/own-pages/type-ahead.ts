const longestPauseMs = 700

/** Finds list entries by their first letters as the user types. */
export class TypeAhead {
  #text = ''
  #lastKeyAt = -Infinity

  isGoingOn(event: KeyboardEvent): boolean {
    return event.timeStamp - this.#lastKeyAt < longestPauseMs
  }

  /** Returns the index of the next name that starts with the typed letters, or -1. Repeating a letter cycles. */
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

const mostGuesses = 10
const forgetAfterMs = 60_000

/** Slows guessing down: ten wrong passwords within a minute, and an account refuses any for the rest of it. */
export class GuessLimit {
  readonly #guesses = new Map<string, { count: number; until: number }>()

  /** Counts a guess before it is checked, so that many at once gain nothing; false when there were too many. */
  take(uid: string): boolean {
    const now = performance.now()
    const last = this.#guesses.get(uid)
    const guesses = last && last.until > now ? last : { count: 0, until: now + forgetAfterMs }
    guesses.count++
    this.#guesses.set(uid, guesses)
    return guesses.count <= mostGuesses
  }

  forget(uid: string): void {
    this.#guesses.delete(uid)
  }
}

/** A rate limit: a burst at once, then a fixed amount per second. */
export class TokenBucket {
  readonly #burst: number
  readonly #perSecond: number
  #left: number
  #countedAt = performance.now()

  constructor(burst: number, perSecond: number) {
    this.#burst = burst
    this.#perSecond = perSecond
    this.#left = burst
  }

  /** Takes the amount and returns how many milliseconds the sender must then pause. */
  spend(amount: number, now = performance.now()): number {
    this.#fill(now)
    this.#left -= amount
    return this.#left >= 0 ? 0 : (-this.#left / this.#perSecond) * 1000
  }

  /** Takes the amount only if it is there, and returns whether it was. */
  take(amount: number, now = performance.now()): boolean {
    this.#fill(now)
    const isThere = this.#left >= amount
    if (isThere) this.#left -= amount
    return isThere
  }

  /** A full bucket is as good as a new one. */
  isFull(now = performance.now()): boolean {
    this.#fill(now)
    return this.#left === this.#burst
  }

  #fill(now: number): void {
    this.#left = Math.min(this.#burst, this.#left + ((now - this.#countedAt) / 1000) * this.#perSecond)
    this.#countedAt = now
  }
}

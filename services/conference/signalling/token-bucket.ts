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
    this.#left = Math.min(this.#burst, this.#left + ((now - this.#countedAt) / 1000) * this.#perSecond) - amount
    this.#countedAt = now
    return this.#left >= 0 ? 0 : (-this.#left / this.#perSecond) * 1000
  }
}

/** Counts events, or amounts, by key within a fixed time window. */
export class RateLimit {
  readonly #most: number
  readonly #windowMs: number
  /** In the order in which the windows end. */
  readonly #windows = new Map<string, { count: number; endsAt: number }>()

  constructor(most: number, windowMs: number) {
    this.#most = most
    this.#windowMs = windowMs
  }

  /** Returns false if it is too much. */
  take(key: string, amount = 1, now = performance.now()): boolean {
    for (const [oldKey, { endsAt }] of this.#windows) {
      if (endsAt > now) break
      this.#windows.delete(oldKey)
    }
    const window = this.#windows.get(key) ?? { count: 0, endsAt: now + this.#windowMs }
    this.#windows.set(key, window)
    window.count += amount
    return window.count <= this.#most
  }

  forget(key: string): void {
    this.#windows.delete(key)
  }
}

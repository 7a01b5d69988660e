const firstPauseMs = 1000
/** A page that has worked for this long has started well. */
const soundLifeMs = 60_000

/**
 * How long to wait before a page that has crashed is opened again. The pause doubles while a page crashes again and
 * again, so that it doesn't keep the machine busy.
 */
export class CrashPause {
  #pauseMs = firstPauseMs
  #crashedAt = -Infinity

  afterCrash(): number {
    const now = performance.now()
    const lifeMs = now - this.#crashedAt - this.#pauseMs
    this.#crashedAt = now
    return (this.#pauseMs = lifeMs > soundLifeMs ? firstPauseMs : 2 * this.#pauseMs)
  }
}

/** Which value held at which time. A value that ended more than `keepMs` ago is forgotten with the next addition. */
export class TimedValueHistory<Value> {
  readonly #keepMs: number
  /** The latest first. */
  #entries: { value: Value; startTime: number; endTime: number }[] = []

  constructor(keepMs: number) {
    this.#keepMs = keepMs
  }

  /** The first value also holds for all times before it. */
  add(value: Value, now: number): void {
    const startTime = this.#entries.length > 0 ? now : -Infinity
    const kept = this.#entries.filter(({ endTime }) => endTime >= now - this.#keepMs)
    this.#entries = [{ value, startTime, endTime: Infinity }, ...kept]
  }

  closeActive(now: number): void {
    const [latest] = this.#entries
    if (latest?.endTime === Infinity) latest.endTime = now
  }

  /** The last value that began by this time; it is also `active` unless it had ended by then. */
  find(time: number): { latest?: Value; active?: Value } {
    const entry = this.#entries.find(({ startTime }) => startTime <= time)
    return { latest: entry?.value, active: entry && time < entry.endTime ? entry.value : undefined }
  }
}

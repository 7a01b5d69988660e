import type { LogProcessor, LogRecord } from './log-record.ts'

/** Enough for a start that takes long; a process that never finds its uploader must not fill its memory. */
const heldRecordsLimit = 2000

/** Holds records until it learns where to forward them, the oldest ones giving way when they become too many. */
export class BufferedLogProcessor implements LogProcessor {
  #held: LogRecord[] = []
  #next: LogProcessor | undefined

  processLog(record: LogRecord): void {
    if (this.#next) this.#next.processLog(record)
    else if (this.#held.push(record) > heldRecordsLimit) this.#held.shift()
  }

  /** Forwards the held records in their order and then every later one. */
  release(next: LogProcessor): void {
    // What is logged meanwhile joins the end of the same list.
    for (let record = this.#held.shift(); record; record = this.#held.shift()) next.processLog(record)
    this.#next = next
  }
}

import type { LogProcessor, LogRecord } from './log-record.ts'

/** Enough for a slow start, while bounding the memory of a process that never gets its uploader. */
const heldRecordsLimit = 2000

/** Buffers records until `release` names their destination. When the buffer is full, the oldest record is dropped. */
export class BufferedLogProcessor implements LogProcessor {
  #held: LogRecord[] = []
  #next: LogProcessor | undefined

  processLog(record: LogRecord): void {
    if (this.#next) this.#next.processLog(record)
    else if (this.#held.push(record) > heldRecordsLimit) this.#held.shift()
  }

  /** Forwards the buffered records in order, and all later records directly. */
  release(next: LogProcessor): void {
    // Records that are logged during this loop are appended to the same list.
    for (let record = this.#held.shift(); record; record = this.#held.shift()) next.processLog(record)
    this.#next = next
  }
}

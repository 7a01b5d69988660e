import type { LogProcessor, LogRecord } from './log-record.ts'

/** Enough for a slow start, while bounding the memory of a process that never gets its uploader. */
const bufferLimit = 2000

/** Buffers records until `release` names their destination. When the buffer is full, the oldest record is dropped. */
export class BufferedLogProcessor implements LogProcessor {
  #buffered: LogRecord[] = []
  #next: LogProcessor | undefined

  processLog(record: LogRecord): void {
    if (this.#next) this.#next.processLog(record)
    else if (this.#buffered.push(record) > bufferLimit) this.#buffered.shift()
  }

  /** Forwards the buffered records in order, and all later records directly. */
  release(next: LogProcessor): void {
    // Records that are logged during this loop are appended to the same list.
    for (let record = this.#buffered.shift(); record; record = this.#buffered.shift()) next.processLog(record)
    this.#next = next
  }
}

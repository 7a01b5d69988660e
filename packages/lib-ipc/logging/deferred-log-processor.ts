import type { LogProcessor, LogRecord } from './log-record.ts'

/** Forwards records in a later task, so that the code that logs doesn't wait for their upload. */
export class DeferredLogProcessor implements LogProcessor {
  readonly #next: LogProcessor
  readonly #waiting: LogRecord[] = []

  constructor(next: LogProcessor) {
    this.#next = next
  }

  processLog(record: LogRecord): void {
    if (this.#waiting.push(record) === 1) setTimeout(() => this.flush())
  }

  flush(): void {
    for (const record of this.#waiting.splice(0)) this.#next.processLog(record)
  }
}

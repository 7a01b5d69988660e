import type { LogContext, LogProcessor, LogRecord } from './log-record.ts'

/** Forwards only the records that are allowed. */
export class LogFilter implements LogProcessor {
  readonly #isAllowed: (record: LogRecord) => boolean
  readonly #next: LogProcessor

  constructor(isAllowed: (record: LogRecord) => boolean, next: LogProcessor) {
    this.#isAllowed = isAllowed
    this.#next = next
  }

  processLog(record: LogRecord): void {
    if (this.#isAllowed(record)) this.#next.processLog(record)
  }
}

/** Hands each record to several processors, one after the other. */
export class LogProcessorGroup implements LogProcessor {
  readonly #processors: readonly LogProcessor[]

  constructor(processors: readonly LogProcessor[]) {
    this.#processors = processors
  }

  processLog(record: LogRecord): void {
    for (const processor of this.#processors) processor.processLog(record)
  }
}

/** Lays a default context, asked for anew each time, under the context of each record. */
export class LogContextProvider implements LogProcessor {
  readonly #getDefaultContext: () => LogContext
  readonly #next: LogProcessor

  constructor(getDefaultContext: () => LogContext, next: LogProcessor) {
    this.#getDefaultContext = getDefaultContext
    this.#next = next
  }

  processLog(record: LogRecord): void {
    this.#next.processLog({ ...record, context: { ...this.#getDefaultContext(), ...record.context } })
  }
}

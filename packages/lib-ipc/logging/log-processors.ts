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

/** Forwards each message at most once a second, whatever its context. */
export class RepeatFilter implements LogProcessor {
  readonly #next: LogProcessor
  readonly #logged = new Set<string>()
  #second = 0

  constructor(next: LogProcessor) {
    this.#next = next
  }

  processLog(record: LogRecord): void {
    const second = Math.floor(performance.now() / 1000)
    if (second !== this.#second) this.#logged.clear()
    this.#second = second
    if (this.#logged.has(record.message)) return
    this.#logged.add(record.message)
    this.#next.processLog(record)
  }
}

/** Passes each record to several processors in turn. */
export class LogProcessorGroup implements LogProcessor {
  readonly #processors: readonly LogProcessor[]

  constructor(processors: readonly LogProcessor[]) {
    this.#processors = processors
  }

  processLog(record: LogRecord): void {
    for (const processor of this.#processors) processor.processLog(record)
  }
}

/** Forwards a changed copy of each record. */
export abstract class LogTransformer implements LogProcessor {
  readonly #next: LogProcessor

  constructor(next: LogProcessor) {
    this.#next = next
  }

  processLog(record: LogRecord): void {
    this.#next.processLog({ ...record, ...this.change(record) })
  }

  /** Returns the fields that differ in the forwarded record. */
  protected abstract change(record: LogRecord): Partial<LogRecord>
}

/** Merges defaults, computed for each record, into the record's context. */
export class LogContextProvider extends LogTransformer {
  readonly #getDefaultContext: () => LogContext

  constructor(getDefaultContext: () => LogContext, next: LogProcessor) {
    super(next)
    this.#getDefaultContext = getDefaultContext
  }

  protected change({ context }: LogRecord): Partial<LogRecord> {
    return { context: { ...this.#getDefaultContext(), ...context } }
  }
}

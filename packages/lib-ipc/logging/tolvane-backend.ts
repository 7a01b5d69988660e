import { ensureValue } from '@orvelle/lib-base/ensure-value.ts'
import type { LogLevel, LogProcessor, LogRecord } from './log-record.ts'

interface IntakeLogger<Status> {
  log(message: string, context: object, status: Status): void
}

interface TolvaneBackendOptions<Status> {
  /** The public interface of the log intake client. */
  tolvaneLogs: { createLogger(name: string): IntakeLogger<Status> }
  StatusType: Readonly<Record<LogLevel, Status>>
}

/** Passes records to the log intake client, with one intake logger for each owner path. */
export class TolvaneBackend<Status> implements LogProcessor {
  readonly #options: TolvaneBackendOptions<Status>
  readonly #loggers = new Map<string, IntakeLogger<Status>>()

  constructor(options: TolvaneBackendOptions<Status>) {
    this.#options = options
  }

  processLog({ owner, message, level, context }: LogRecord): void {
    const { tolvaneLogs, StatusType } = this.#options
    const name = owner.join('.')
    const logger = ensureValue(this.#loggers, name, () => tolvaneLogs.createLogger(name))
    logger.log(message, context, StatusType[level])
  }
}

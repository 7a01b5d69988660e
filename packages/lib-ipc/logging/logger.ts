import { logPipeline } from './log-pipeline.ts'
import { LogContextProvider, RepeatFilter } from './log-processors.ts'
import { errorTrackingKey, LogLevel, type LogContext, type LogProcessor } from './log-record.ts'

/** A promise, or a function that is called at once and may throw or reject. */
type Work<Result> = Promise<Result> | (() => Result | Promise<Result>)

/** Logs under an owner path. Loggers are immutable: each derivation returns a new one over the same processors. */
export class Logger {
  readonly owner: readonly string[]
  readonly logProcessor: LogProcessor

  private constructor(owner: readonly string[], logProcessor: LogProcessor) {
    this.owner = owner
    this.logProcessor = logProcessor
  }

  static create(processor: LogProcessor): Logger {
    return new Logger([], processor)
  }

  namespace(name: string | readonly string[]): Logger {
    return new Logger(this.owner.concat(name), this.logProcessor)
  }

  /** Returns a logger that adds these entries as defaults to each record's context. */
  withContext(context: LogContext): Logger {
    return this.withMiddleware((next) => new LogContextProvider(() => context, next))
  }

  /** Returns a logger whose records pass through the new processor first. */
  withMiddleware(wrap: (next: LogProcessor) => LogProcessor): Logger {
    return new Logger(this.owner, wrap(this.logProcessor))
  }

  /** Returns a logger for what others can cause at any rate: each message is logged at most once a second. */
  oncePerSecond(): Logger {
    return this.withMiddleware((next) => new RepeatFilter(next))
  }

  debug(message: string, context?: LogContext | null): void {
    this.processLog(LogLevel.Debug, message, context)
  }

  info(message: string, context?: LogContext | null): void {
    this.processLog(LogLevel.Info, message, context)
  }

  warn(message: string, context?: LogContext | null): void {
    this.processLog(LogLevel.Warn, message, context)
  }

  error(message: string, context?: LogContext | null): void {
    this.processLog(LogLevel.Error, message, context)
  }

  /** Logs a failure and sends it to error reporting. Without an error, the message is all that is known. */
  report(message: string, error?: unknown, details?: LogContext, level: LogLevel = LogLevel.Error): void {
    // The pipeline prints a tracked value only if it is an Error.
    const cause = error === undefined || error instanceof Error ? {} : { error }
    this.processLog(level, message, { ...cause, ...details, [errorTrackingKey]: error })
  }

  /** Logs and reports the work's failure, and then resolves with undefined. The caller need not await it. */
  errorIfFails<Result>(message: string, work: Work<Result>): Promise<Result | undefined> {
    return start(work).catch((error: unknown) => void this.report(message, error))
  }

  /** Like `errorIfFails`, for failures that are expected now and then: logs a warning and reports nothing. */
  warnIfFails<Result>(message: string, work: Work<Result>): Promise<Result | undefined> {
    return start(work).catch((error: unknown) => void this.warn(message, { error: String(error) }))
  }

  processLog(level: LogLevel, message: string, context?: LogContext | null): void {
    this.logProcessor.processLog({ owner: this.owner, message, level, context: context ?? {} })
  }
}

async function start<Result>(work: Work<Result>): Promise<Result> {
  return typeof work === 'function' ? work() : work
}

/** The root of every logger of this process; each module takes a `namespace` of its own. */
export const rootLogger = Logger.create(logPipeline).namespace('orvelle')

import { LogLevel, type LogContext, type LogProcessor } from './log-record.ts'
import { logPipeline } from './log-pipeline.ts'
import { LogContextProvider } from './log-processors.ts'

/** Logs under an owner path. It never changes: each derivation gives a new logger over the same processors. */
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

  /** A logger that lays these entries under the context of each record. */
  withContext(context: LogContext): Logger {
    return this.withMiddleware((next) => new LogContextProvider(() => context, next))
  }

  /** A logger whose records pass the new processor first. */
  withMiddleware(wrap: (next: LogProcessor) => LogProcessor): Logger {
    return new Logger(this.owner, wrap(this.logProcessor))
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

  processLog(level: LogLevel, message: string, context?: LogContext | null): void {
    this.logProcessor.processLog({ owner: this.owner, message, level, context: context ?? {} })
  }
}

/** The root of every logger of this process; each module takes a `namespace` of its own. */
export const rootLogger = Logger.create(logPipeline).namespace('orvelle')

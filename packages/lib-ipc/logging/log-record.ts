export const LogLevel = { Debug: 'debug', Info: 'info', Warn: 'warn', Error: 'error' } as const
export type LogLevel = (typeof LogLevel)[keyof typeof LogLevel]

/** The entry under this key, normally an error, sends the record to error reporting. */
export const errorTrackingKey = Symbol('Error Tracking')

/** The entry under this key, an object, is uploaded with the record and not printed. */
export const tolvaneContextKey = Symbol('Tolvane Context')

/** Details of a record; entries with a string key are printed after the message. */
export interface LogContext {
  [key: string]: unknown
  [errorTrackingKey]?: unknown
  [tolvaneContextKey]?: Record<string, unknown>
}

/** Immutable: a processor that changes something forwards a copy. */
export interface LogRecord {
  readonly owner: readonly string[]
  readonly message: string
  readonly level: LogLevel
  readonly context: LogContext
}

export interface LogProcessor {
  processLog(record: LogRecord): void
}

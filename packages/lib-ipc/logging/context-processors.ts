import { describeError } from './describe-value.ts'
import { LogTransformer } from './log-processors.ts'
import {
  errorTrackingKey,
  type LogContext,
  type LogProcessor,
  type LogRecord,
  tolvaneContextKey,
} from './log-record.ts'
import { maskSecrets } from './mask-secrets.ts'

/** Masks the secrets in the context and reduces it to plain data. */
export class SecretMasker extends LogTransformer {
  protected change({ context }: LogRecord): Partial<LogRecord> {
    const masked = maskSecrets({ ...context }) as LogContext
    for (const key of [errorTrackingKey, tolvaneContextKey] as const) {
      if (key in context) Object.assign(masked, { [key]: maskSecrets(context[key]) })
    }
    return { context: masked }
  }
}

/** Appends the entries with a string key to the message, as key=JSON. */
export class ContextFlattener extends LogTransformer {
  protected change({ message, context }: LogRecord): Partial<LogRecord> {
    const details = Object.entries(context).map(([key, value]) => ` ${key}=${JSON.stringify(value)}`)
    return { message: message + details.join('') }
  }
}

/** Appends the tracked error to the message, on lines that begin with "| ". */
export class ErrorInspector extends LogTransformer {
  protected change({ message, context }: LogRecord): Partial<LogRecord> {
    const error = context[errorTrackingKey]
    return error instanceof Error ? { message: [message, ...describeError(error).split('\n')].join('\n| ') } : {}
  }
}

/** Merges defaults into each record's context; the uploaded contexts are merged field by field. */
export class DefaultContextMerger extends LogTransformer {
  readonly #getDefaultContext: () => LogContext

  constructor(getDefaultContext: () => LogContext, next: LogProcessor) {
    super(next)
    this.#getDefaultContext = getDefaultContext
  }

  protected change({ context }: LogRecord): Partial<LogRecord> {
    const defaults = this.#getDefaultContext()
    const uploaded = { ...defaults[tolvaneContextKey], ...context[tolvaneContextKey] }
    return { context: { ...defaults, ...context, [tolvaneContextKey]: uploaded } }
  }
}

/** Puts the tracked error, without its stack, into the uploaded context. */
export class ErrorContextEnricher extends LogTransformer {
  protected change({ context }: LogRecord): Partial<LogRecord> {
    const error = context[errorTrackingKey]
    if (!(error instanceof Error)) return {}
    const shape = { ...error, kind: error.name, message: error.message, origin: 'custom' }
    return { context: { ...context, [tolvaneContextKey]: { ...context[tolvaneContextKey], error: shape } } }
  }
}

/** Replaces the context with its uploaded part. */
export class TolvaneContextExtractor extends LogTransformer {
  protected change({ context }: LogRecord): Partial<LogRecord> {
    return { context: context[tolvaneContextKey] ?? {} }
  }
}

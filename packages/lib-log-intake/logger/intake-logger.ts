import { buildTag, withoutCommas } from '../config/tags.ts'
import { buildRawError, noStack } from '../core/raw-error.ts'
import type { Runtime } from '../core/runtime.ts'
import { type Fields, merge, sanitizeFields } from '../core/sanitize.ts'
import { ContextHolder, contextKinds } from './context-holder.ts'
import type { Collect } from './raw-log.ts'
import { consoleMethodOf, isAtLeast, type StatusType } from './status.ts'

/** "http" sends to the intake. */
export type HandlerType = 'http' | 'console'

export interface LoggerOptions {
  handler?: HandlerType
  /** The lowest status that is passed on. */
  level?: StatusType
  context?: object
}

export class IntakeLogger {
  readonly ok = this.#withStatus('ok')
  readonly debug = this.#withStatus('debug')
  readonly info = this.#withStatus('info')
  readonly notice = this.#withStatus('notice')
  readonly warn = this.#withStatus('warn')
  readonly error = this.#withStatus('error')
  readonly critical = this.#withStatus('critical')
  readonly alert = this.#withStatus('alert')
  readonly emerg = this.#withStatus('emerg')

  readonly #runtime: Runtime
  readonly #collect: Collect
  readonly #context: ContextHolder
  #handler: HandlerType
  #level: StatusType
  #tags: string[] = []

  constructor(runtime: Runtime, collect: Collect, name?: string, options: LoggerOptions = {}) {
    this.#runtime = runtime
    this.#collect = collect
    this.#handler = options.handler ?? 'http'
    this.#level = options.level ?? 'debug'
    this.#context = new ContextHolder(runtime, contextKinds.logger)
    this.#context.setContext(options.context)
    if (name) this.#context.setContextProperty('logger', { name })
  }

  /** Never throws. The context may be a map, and may hold maps. */
  log(message: string, context?: object, status: StatusType = 'info', error?: unknown): void {
    if (!isAtLeast(status, this.#level)) return
    this.#runtime.monitor.runGuarded(() => {
      const messageContext = merge(
        this.#context.current,
        error == null ? undefined : errorContext(error),
        sanitizeFields(context),
      )
      if (this.#handler === 'console') return this.#runtime.console[consoleMethodOf(status)](message, messageContext)
      const call = new Error('log')
      this.#collect({
        rawLogsEvent: { date: Date.now(), message: String(message), status, origin: 'logger' },
        messageContext,
        domainContext: {
          // V8 formats a stack when it is first read, and that costs more than the rest of the log.
          get handlingStack() {
            return call.stack
          },
        },
        tvtags: this.getTags(),
      })
    })
  }

  getContext(): Fields {
    return this.#context.getContext()
  }

  setContext(context: object): void {
    this.#context.setContext(context)
  }

  setContextProperty(key: string, value: unknown): void {
    this.#context.setContextProperty(key, value)
  }

  removeContextProperty(key: string): void {
    this.#context.removeContextProperty(key)
  }

  clearContext(): void {
    this.#context.clearContext()
  }

  addTag(key: string, value?: string): void {
    this.#tags.push(buildTag(this.#runtime, key, value))
  }

  removeTagsWithKey(key: string): void {
    const plainKey = withoutCommas(key)
    this.#tags = this.#tags.filter((tag) => tag !== plainKey && !tag.startsWith(`${plainKey}:`))
  }

  getTags(): string[] {
    return [...this.#tags]
  }

  getHandler(): HandlerType {
    return this.#handler
  }

  setHandler(handler: HandlerType): void {
    this.#handler = handler
  }

  getLevel(): StatusType {
    return this.#level
  }

  setLevel(level: StatusType): void {
    this.#level = level
  }

  #withStatus(status: StatusType) {
    return (message: string, context?: object, error?: unknown): void => this.log(message, context, status, error)
  }
}

function errorContext(originalError: unknown): Fields {
  const { message, errorField, context } = buildRawError({
    originalError,
    source: 'logger',
    handling: 'handled',
    nonErrorPrefix: 'Provided',
    fallbackStack: noStack,
  })
  return merge({ error: { ...errorField, message } }, context)
}

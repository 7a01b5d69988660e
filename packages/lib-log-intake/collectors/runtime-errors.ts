import type { Monitor } from '../core/monitor.ts'
import { Backlog } from '../core/observable.ts'
import { buildRawError, noStack } from '../core/raw-error.ts'
import { wrapMethod } from '../core/wrap-method.ts'
import type { RawLog } from '../logger/raw-log.ts'

const maxWaitingErrors = 500

/** Watches for uncaught errors and unhandled rejections from now on, and keeps them until the client starts. */
export function bufferRuntimeErrors(monitor: Monitor): Backlog<RawLog> {
  const logs = new Backlog<RawLog>(maxWaitingErrors)
  function add(originalError: unknown, fallbackStack: string): void {
    const { date, message, errorField, context } = buildRawError({
      originalError,
      source: 'source',
      handling: 'unhandled',
      nonErrorPrefix: 'Uncaught',
      fallbackStack,
    })
    logs.add({
      rawLogsEvent: { date, message, error: errorField, origin: 'source', status: 'error' },
      messageContext: context,
    })
  }

  monitor.onStop(
    wrapMethod(monitor, globalThis, 'onerror', ({ parameters: [message, file, line, column, error] }) =>
      add(error ?? message, file ? `${message}\n    at ${file}:${line}:${column}` : noStack),
    ),
  )
  monitor.onStop(
    wrapMethod(monitor, globalThis, 'onunhandledrejection', ({ parameters: [event] }) =>
      add((event as PromiseRejectionEvent).reason || 'Empty reason', noStack),
    ),
  )
  return logs
}

import type { ConsoleMethod } from '../core/display.ts'
import type { Monitor } from '../core/monitor.ts'
import { buildRawError, handlingStack } from '../core/raw-error.ts'
import { sanitize } from '../core/sanitize.ts'
import { wrapMethod } from '../core/wrap-method.ts'
import type { Collect, RawLog } from '../logger/raw-log.ts'

export function collectConsoleCalls(monitor: Monitor, methods: ConsoleMethod[], collect: Collect): void {
  for (const method of methods) {
    monitor.onStop(
      wrapMethod(monitor, console, method, ({ parameters, onPostCall }) =>
        onPostCall(() => collect(logOf(method, parameters))),
      ),
    )
  }
}

function logOf(method: ConsoleMethod, args: unknown[]): RawLog {
  const originalError = args.find((arg) => arg instanceof Error)
  const error =
    method === 'error'
      ? buildRawError({ originalError, source: 'console', handling: 'handled', nonErrorPrefix: 'Provided' })
      : undefined
  return {
    rawLogsEvent: {
      date: Date.now(),
      message: args.map(textOf).join(' '),
      origin: 'console',
      error: error?.errorField,
      status: method === 'log' ? 'info' : method,
    },
    messageContext: error?.context,
    domainContext: { handlingStack: handlingStack('console error') },
  }
}

function textOf(arg: unknown): string {
  if (typeof arg === 'string') return arg
  return arg instanceof Error ? `${arg.name}: ${arg.message}` : String(JSON.stringify(sanitize(arg), undefined, 2))
}

import { Scope } from './scope.ts'
import { TimeoutError, withTimeout } from './with-timeout.ts'

type Truthy<Value> = Exclude<Value, false | 0 | '' | null | undefined>

/** Resolves with the check's first truthy value; rejects with a `TimeoutError` if there is none in time. */
export function pollUntil<Value>(
  check: () => Value | Promise<Value>,
  limitMs = Infinity,
  intervalMs = 50,
): Promise<Truthy<Value>> {
  const start = performance.now()

  async function poll(): Promise<Truthy<Value>> {
    for (;;) {
      const value = await check()
      if (value) return value as Truthy<Value>
      await new Scope().sleep(intervalMs)
      if (performance.now() - start > limitMs) throw new TimeoutError('timeout')
    }
  }
  // A check may hang, in which case only `withTimeout` ends the wait.
  return limitMs === Infinity ? poll() : withTimeout(poll(), limitMs)
}

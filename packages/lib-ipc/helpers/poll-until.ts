import { withTimeout } from './with-timeout.ts'

type Truthy<Value> = Exclude<Value, false | 0 | '' | null | undefined>

/** The first truthy value of the check; rejects with "timeout" when there is none within the limit. */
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
      await new Promise((resolve) => setTimeout(resolve, intervalMs))
      if (performance.now() - start > limitMs) throw 'timeout'
    }
  }
  // A check may hang: then only the time-out ends the wait.
  return limitMs === Infinity ? poll() : withTimeout(poll(), limitMs)
}

import { vi } from 'vitest'

export const after = <Value>(delayMs: number, value: Value) =>
  new Promise<Value>((resolve) => setTimeout(resolve, delayMs, value))

/** Returns the promise's value or rejection reason, and the milliseconds that it took on the fake clock. */
export async function outcome(promise: Promise<unknown>): Promise<[unknown, number]> {
  const start = Date.now()
  const settled = promise.then(
    (value): [unknown, number] => [value, Date.now() - start],
    (error): [unknown, number] => [error, Date.now() - start],
  )
  await vi.advanceTimersByTimeAsync(100_000)
  return settled
}

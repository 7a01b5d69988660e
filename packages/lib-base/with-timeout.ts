/** Settles like the promise, or rejects with `reason` if the time limit passes first. */
export function withTimeout<Value>(
  promise: Promise<Value>,
  limitMs = 1000,
  reason: unknown = 'timeout',
): Promise<Value> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(reject, limitMs, reason)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

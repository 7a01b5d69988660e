export class TimeoutError extends Error {
  override name = 'TimeoutError'
}

/** Settles like the promise, or rejects with a `TimeoutError` if the time limit passes first. */
export function withTimeout<Value>(promise: Promise<Value>, limitMs = 1000, message = 'timeout'): Promise<Value> {
  const timeout = new TimeoutError(message) // Made here, so that its stack names the caller.
  return new Promise((resolve, reject) => {
    const timer = setTimeout(reject, limitMs, timeout)
    promise.then(resolve, reject).finally(() => clearTimeout(timer))
  })
}

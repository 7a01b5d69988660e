/** Chromium can't do its work. The message is written for the user. */
export class EngineError extends Error {}

const timeLimitMs = 30_000

/** Rejects if Chromium leaves the work undone. The signal then tells the work to stop waiting. */
export async function withinTimeLimit<Result>(
  work: (signal: AbortSignal) => Promise<Result>,
  failure: () => EngineError,
): Promise<Result> {
  const controller = new AbortController()
  const timeout = Promise.withResolvers<never>()
  const timer = setTimeout(() => timeout.reject(failure()), timeLimitMs)
  try {
    return await Promise.race([work(controller.signal), timeout.promise])
  } finally {
    clearTimeout(timer)
    controller.abort()
  }
}

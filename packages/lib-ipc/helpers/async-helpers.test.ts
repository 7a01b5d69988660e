import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Logger } from '../logging/logger.ts'
import { isRetryableHttpStatus } from './is-retryable-http-status.ts'
import { pollUntil } from './poll-until.ts'
import { backoffDelay, retryUntil, retryWithBackoff } from './retry.ts'
import { SerialTaskQueue } from './serial-task-queue.ts'
import { withNetwork } from './with-network.ts'
import { withTimeout } from './with-timeout.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const after = <Value>(delayMs: number, value: Value) =>
  new Promise<Value>((resolve) => setTimeout(resolve, delayMs, value))

/** Returns the promise's value or rejection reason, and the elapsed milliseconds. */
async function outcome(promise: Promise<unknown>): Promise<[unknown, number]> {
  const start = Date.now()
  const settled = promise.then(
    (value): [unknown, number] => [value, Date.now() - start],
    (error): [unknown, number] => [error, Date.now() - start],
  )
  await vi.advanceTimersByTimeAsync(100_000)
  return settled
}

test('withTimeout settles with the promise or the timeout, whichever comes first', async () => {
  expect(await outcome(withTimeout(after(999, 'value')))).toEqual(['value', 999])
  expect(await outcome(withTimeout(after(1001, 'value')))).toEqual(['timeout', 1000])
  expect(await outcome(withTimeout(after(9, 'value'), 5, 'too late'))).toEqual(['too late', 5])
})

test('polling ends with the first truthy value, a failing check or the time limit', async () => {
  const answers: (unknown | Promise<unknown>)[] = [0, Promise.resolve(false), Promise.resolve('yes')]
  expect(await outcome(pollUntil(() => answers.shift()))).toEqual(['yes', 100])

  const failure = new Error('on a later tick')
  const check = vi.fn(() => false).mockReturnValueOnce(false)
  check.mockReturnValueOnce(false).mockImplementationOnce(() => {
    throw failure
  })
  expect(await outcome(pollUntil(check, 1000, 10))).toEqual([failure, 20])

  const hopeless = vi.fn(() => false)
  expect(await outcome(pollUntil(hopeless, 120))).toEqual(['timeout', 120])
  expect(hopeless).toHaveBeenCalledTimes(3)
  expect(await outcome(pollUntil(() => new Promise(() => undefined), 120))).toEqual(['timeout', 120])
})

test('retries end with an accepted value, or throw one delay after the last attempt', async () => {
  const warn = vi.spyOn(Logger.prototype, 'warn')
  const operation = vi.fn(() => Promise.reject(new Error('no')))
  const exhausted = new Error('Retries exhausted for promise.')
  expect(await outcome(retryUntil(operation, () => true, 100, 3))).toEqual([exhausted, 300])
  expect(warn.mock.calls.map(([, context]) => context)).toEqual([2, 1, 0].map((n) => ({ attemptsRemaining: n })))
  expect(await outcome(retryUntil(operation, () => true, 100, 0))).toEqual([exhausted, 0])
  expect(operation).toHaveBeenCalledTimes(3)

  let count = 0
  expect(
    await outcome(
      retryUntil(
        () => Promise.resolve(++count),
        (n) => n === 2,
        100,
        3,
      ),
    ),
  ).toEqual([2, 100])
})

test('backoff delays are random and grow', async () => {
  vi.spyOn(Math, 'random').mockReturnValue(0.5)
  expect([backoffDelay(1), backoffDelay(2), backoffDelay(1, 0, 2)]).toEqual([2000, 5000, 1000])
  const options = { numAttempts: 2, taskName: 'fetch' }
  const exhausted = new Error('Retries exhausted for promise fetch')
  expect(await outcome(retryWithBackoff(() => Promise.resolve(0), Boolean, options))).toEqual([exhausted, 7000])
})

test('only transient HTTP statuses are retryable', () => {
  const retryable = [200, 400, 404, 408, 429, 499, 500, 503, 599].filter((status) =>
    isRetryableHttpStatus({ ok: status < 300, status }),
  )
  expect(retryable).toEqual([408, 429, 500, 503, 599])
})

test('queued tasks run one after the other, even if one fails', async () => {
  const queue = new SerialTaskQueue()
  const log: string[] = []
  const failing = queue.add(async () => {
    log.push('first begins')
    await after(10, null)
    log.push('first ends')
    throw new Error('no')
  })
  expect(log).toEqual(['first begins'])
  const second = queue.add(() => log.push('second'))
  expect(await outcome(failing)).toEqual([new Error('no'), 10])
  expect(await second).toBe(3)
  expect(log).toEqual(['first begins', 'first ends', 'second'])
})

test('a network operation starts only when the machine is online', async () => {
  const operation = vi.fn(() => after(10, 'done'))
  const navigator = { onLine: false }
  vi.stubGlobal('navigator', navigator)
  expect(await outcome(withNetwork(operation))).toEqual(['no network available', 200])
  expect(operation).not.toHaveBeenCalled()

  setTimeout(() => (navigator.onLine = true), 70)
  expect(await outcome(withNetwork(operation))).toEqual(['done', 110])
  expect(await outcome(withNetwork(() => after(2000, 'late')))).toEqual(['a timeout occurred', 1000])
})

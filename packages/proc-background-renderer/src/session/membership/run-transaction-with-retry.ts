import { Scope } from '@orvelle/lib-base/scope.ts'
import { TimeoutError, withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { RealtimeValues, Update } from '../../cloud/realtime-values.ts'

const logger = rootLogger.namespace('session-db')
const maxRetries = 6
const transactionTimeoutMs = 2000
const validationTimeoutMs = 800
const timedOut = Symbol('timed out')

/**
 * Repeats a transaction until a read confirms it, and returns the confirming value. A transaction that takes too long
 * isn't cancelled and may still commit, so the update must be safe to apply twice.
 */
export async function runTransactionWithRetry<Value>(
  database: Pick<RealtimeValues, 'transact' | 'watch'>,
  path: string,
  update: Update<Value>,
  validate: (value: Value | null) => boolean,
): Promise<Value | null> {
  for (let retries = 0; retries <= maxRetries; retries++) {
    await within(transactionTimeoutMs, database.transact(path, update))
    const reading = new Scope()
    const read = new Promise<Value | null>((resolve, reject) => reading.add(database.watch(path, resolve, reject)))
    const value = await within(validationTimeoutMs, read).finally(() => reading.end())
    if (value === timedOut) logger.info('[firebase runTransactionWithRetry] timeout waiting for validation value')
    else if (validate(value)) return value
    else logger.info('[firebase runTransactionWithRetry] validation failed, retrying')
  }
  throw new Error('runTransactionWithRetry exceeded max retries')
}

async function within<Value>(limitMs: number, promise: Promise<Value>): Promise<Value | typeof timedOut> {
  try {
    return await withTimeout(promise, limitMs)
  } catch (error) {
    if (error instanceof TimeoutError) return timedOut
    throw error
  }
}

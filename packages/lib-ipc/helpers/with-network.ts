import { isOnline } from '@orvelle/lib-base/is-online.ts'
import { pollUntil } from '@orvelle/lib-base/poll-until.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { rootLogger } from '../logging/logger.ts'

const logger = rootLogger.namespace('network')

/**
 * Runs the operation with a time limit. If the machine is offline, waits briefly for a network and throws without one.
 */
export async function withNetwork<Value>(
  operation: () => Promise<Value>,
  limitMs?: number,
  waitMs = 200,
): Promise<Value> {
  if (!isOnline()) {
    await pollUntil(isOnline, waitMs).catch(() => logger.warn(`no network found, after waiting ${waitMs} ms`))
  }
  if (!isOnline()) throw new Error('no network available')
  return withTimeout(operation(), limitMs, 'a timeout occurred')
}

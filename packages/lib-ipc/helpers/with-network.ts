import { rootLogger } from '../logging/logger.ts'
import { isOnline } from './is-online.ts'
import { pollUntil } from './poll-until.ts'
import { withTimeout } from './with-timeout.ts'

const logger = rootLogger.namespace('network')

/** Runs the operation within the limit if the machine is online, or comes online while we wait for it. */
export async function withNetwork<Value>(
  operation: () => Promise<Value>,
  limitMs?: number,
  waitMs = 200,
): Promise<Value> {
  if (!isOnline()) {
    await pollUntil(isOnline, waitMs).catch(() => logger.warn(`no network found, after waiting ${waitMs} ms`))
  }
  if (!isOnline()) throw 'no network available'
  return withTimeout(operation(), limitMs, 'a timeout occurred')
}

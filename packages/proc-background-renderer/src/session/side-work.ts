import { withTimeout } from '@orvelle/lib-ipc/helpers/with-timeout.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

const logger = rootLogger.namespace('session-api')

/** Runs a step whose failure must not stop a join or a leave: it is logged, as is a step that exceeds its limit. */
export async function sideWork(failure: string, step: () => unknown, limitMs?: number): Promise<void> {
  try {
    const work = Promise.resolve(step())
    await (limitMs === undefined ? work : withTimeout(work, limitMs))
  } catch (error) {
    logger.error(failure, { [errorTrackingKey]: error })
  }
}

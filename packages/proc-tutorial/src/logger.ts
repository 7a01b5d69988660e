import { backgroundRunner } from '@orvelle/lib-ipc/logging/background-runner.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

export const logger = rootLogger.namespace('tutorial')
export const inBackground = backgroundRunner(logger)

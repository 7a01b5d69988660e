import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

export const logger = rootLogger.namespace('user-settings')

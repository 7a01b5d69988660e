import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

/** Logs can leave the machine, so they never hold the text of a message. */
export const logger = rootLogger.namespace('chat')

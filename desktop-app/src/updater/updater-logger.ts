import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { RELEASE_CHANNEL } from '@orvelle/lib-ipc/process/build-environment.ts'

export const updaterLogger = rootLogger.namespace('updater').withContext({ channel: RELEASE_CHANNEL })

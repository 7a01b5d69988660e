import { RELEASE_CHANNEL } from '@orvelle/lib-ipc/helpers/build-environment.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'

export const updaterLogger = rootLogger.namespace('updater').withContext({ channel: RELEASE_CHANNEL })

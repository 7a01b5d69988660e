import { frontendControllerClient } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'

/** Brings the session window to the front, or the Main Menu when there is no session. */
export async function showApplication(logger: Logger): Promise<void> {
  try {
    await frontendControllerClient().showSettingsOrSharing()
  } catch (error) {
    logger.error('Failed to show the application', { [errorTrackingKey]: error })
  }
}

import { frontendControllerClient } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import { BrowserWindow } from '@orvelle/shell/electron.ts'
import { registeredPage } from './windows/registered-page.ts'

/** Brings the session window to the front and focuses it, or the Main Menu when there is no session. */
export async function showApplication(logger: Logger): Promise<void> {
  try {
    await frontendControllerClient().showSettingsOrSharing()
    const page = registeredPage('gallery') ?? registeredPage('settings')
    if (page) BrowserWindow.fromWebContents(page)?.focus()
  } catch (error) {
    logger.report('Failed to show the application', error)
  }
}

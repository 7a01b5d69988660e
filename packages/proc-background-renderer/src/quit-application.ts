import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { app, native } from './clients.ts'
import { saveChanges } from './cloud/save-changes.ts'
import type { JitsiBackendFacade } from './conference/jitsi-backend-facade.ts'
import type { MainMenuWindow } from './frontend/main-menu-window.ts'

const logger = rootLogger.namespace('setup')

/** Stops everything that is still running, in order, and then exits, even if a step fails. */
export async function quitApplication(
  mainMenu: Pick<MainMenuWindow, 'onAppQuit'>,
  conferences: Pick<JitsiBackendFacade, 'inConference' | 'leave'>,
  waitForPendingWrites: () => Promise<void>,
): Promise<void> {
  logger.info('Quitting application')
  await leaveConferences(conferences)
  await logger.errorIfFails('frontendWindow.onAppQuit', withTimeout(mainMenu.onAppQuit(), 1000))
  await logger.warnIfFails('OrvelleNative.stopDisplayScaleMonitor', withTimeout(native.stopDisplayScaleMonitor(), 200))
  await saveChanges(waitForPendingWrites)
  logger.info('Done quitting application')
  await app.quit(true)
}

async function leaveConferences(conferences: Pick<JitsiBackendFacade, 'inConference' | 'leave'>): Promise<void> {
  try {
    if (!(await conferences.inConference())) return
    logger.info('Attempting to leave conferece.')
    await conferences.leave()
  } catch (error) {
    logger.report('Error while leaving the conference during quit', error, {}, 'warn')
  }
}

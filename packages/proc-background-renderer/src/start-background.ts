import { analytics } from '@orvelle/lib-ipc/contracts/analytics.ts'
import { featureFlags } from '@orvelle/lib-ipc/contracts/feature-flags.ts'
import { frontendController } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import { inspectorInfos } from '@orvelle/lib-ipc/contracts/inspector-infos.ts'
import { jitsiBackendClient } from '@orvelle/lib-ipc/contracts/jitsi-backend.ts'
import { jitsiFacade } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
import { localStorageService } from '@orvelle/lib-ipc/contracts/local-storage.ts'
import { ReflexiveWindowClient } from '@orvelle/lib-ipc/contracts/reflexive-window-client.ts'
import { sharingNotificationController } from '@orvelle/lib-ipc/contracts/sharing-notification-controller.ts'
import { tolvane } from '@orvelle/lib-ipc/contracts/tolvane.ts'
import { websocketFactory } from '@orvelle/lib-ipc/contracts/websocket-factory.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { FeatureFlagsService } from '@orvelle/lib-ipc/preferences/feature-flags-service.ts'
import { registerProxy } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { getWebContentsRegistry } from '@orvelle/lib-ipc/rpc/web-contents-registry.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { app, creation, desktop, menu, screen } from './clients.ts'
import { auth, sendPendingWrites } from './cloud/firebase-app.ts'
import { startCloudServices } from './cloud/start-cloud-services.ts'
import { JitsiBackendFacade } from './conference/jitsi-backend-facade.ts'
import { WebSocketProxyFactory } from './conference/websocket-proxy-factory.ts'
import { setupNativeRemoteControl } from './control/control.ts'
import { monitorDisplays } from './display/displays-monitor.ts'
import { ScreenBounds } from './display/screen-bounds.ts'
import { startingDisplay } from './display/starting-display.ts'
import { createFrontend } from './frontend/create-frontend.ts'
import { InspectorInfosService } from './inspector/inspector-infos-service.ts'
import { quitApplication } from './quit-application.ts'
import { serveSession } from './session/serve-session.ts'
import { startOptions } from './start-options.ts'
import { AnalyticsService } from './telemetry/analytics-service.ts'
import type { TolvaneService } from './telemetry/tolvane-service.ts'

const logger = rootLogger.namespace('setup')

/** Starts the background process, from choosing a display to opening the Main Menu. */
export async function startBackground(logIntake: TolvaneService): Promise<void> {
  const options = startOptions(await desktop.getArgv())
  const [display, displays] = await Promise.all([startingDisplay(options.displayIndex), monitorDisplays()])
  const screenBounds = await ScreenBounds.forDisplay(display, options.half)
  await screenBounds.setCurrentDisplay()
  logger.info('Display observer initialized', { primaryDisplayId: screenBounds.display.displayId })

  // Register the names first, because other processes look them up to find the services.
  const ownId = await new ReflexiveWindowClient().getMyWebContentsId()
  if (!ownId) throw new Error("Main renderer doesn't have webcontents")
  const registry = getWebContentsRegistry()
  registry.add('main', ownId)
  registry.add('db', ownId)

  const { cloud, configuration } = startCloudServices(options)
  setupNativeRemoteControl()
  registerProxy(analytics, new AnalyticsService(installation().settings.analyticsToken))
  if (options.isVerbose) FeatureFlagsService.instance().turnOnForThisRun('debug_pairshell')
  registerProxy(featureFlags, FeatureFlagsService.instance())
  registerProxy(localStorageService, localStorage)
  registerProxy(tolvane, logIntake)
  registerProxy(websocketFactory, new WebSocketProxyFactory())
  const conferences = new JitsiBackendFacade(jitsiBackendClient())
  registerProxy(jitsiFacade, conferences)

  const frontend = createFrontend(
    screenBounds,
    { scope: () => sessions.current?.scope, leaveSession: (errorTeardown) => leaver.leaveSession(errorTeardown) },
    () => auth.currentUser !== null,
  )
  const { sessions, leaver, peers, shares } = serveSession({
    conferences,
    cloud,
    configuration,
    screenBounds,
    displays,
    frontend,
    logIntake,
  })

  app.once('before-quit', () => {
    sessions.current?.end()
    void quitApplication(frontend.mainMenu, conferences, sendPendingWrites)
  })
  registerProxy(
    frontendController,
    frontend.mainMenu,
    frontend.sessionWindow,
    frontend.sessionWindows,
    frontend.dialogs,
    frontend.dialogRequests,
    frontend.hint,
    frontend.toast,
    frontend.shareBoxes,
    frontend.tutorial,
    frontend.displayFollowing,
  )
  registerProxy(sharingNotificationController, frontend.toast)
  const inspector = new InspectorInfosService({
    shares,
    peers,
    screens: screen,
    windows: creation,
  })
  registerProxy(inspectorInfos, inspector)
  await frontend.mainMenu.keepOpen()
  await menu.showLobbyTopMenu()
  inspector.reopenIfLeftOpen()
}

import type { FrontendController } from '@orvelle/lib-ipc/contracts/frontend-controller.ts'
import { galleryClient } from '@orvelle/lib-ipc/contracts/gallery.ts'
import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { reportError } from '@orvelle/lib-ipc/logging/report-error.ts'
import { HostGoneError } from '@orvelle/lib-ipc/rpc/ipc-proxy-error.ts'
import { ownTransport } from '@orvelle/lib-ipc/rpc/own-transport.ts'
import type { TraceSpan } from '@orvelle/lib-ipc/tracing/trace-span.ts'
import { TraceStep } from '@orvelle/lib-ipc/tracing/trace-step.ts'
import { ConnectionTrace } from '@orvelle/lib-ipc/tracing/trace.ts'
import type { Dialogs } from './dialogs.ts'
import type { MainMenuWindow } from './main-menu-window.ts'
import type { OverlayWindows } from './overlay-windows.ts'
import type { SessionWindow } from './session-window.ts'
import type { SharingNotificationController } from './sharing-notification-controller.ts'
import type { TutorialWindows } from './tutorial-windows.ts'
import type { DisplayFollowing } from './display-following.ts'

const logger = rootLogger.namespace('connection-watcher')
const showDelayMs = 500
const failedConnectDelayMs = 800
const leaveLimitMs = 5000

type SessionStart = Parameters<FrontendController['startOrvelleSession']>[0]

export interface SessionExit {
  /** Ends a session whose window can't do it. */
  leaveSession(): Promise<void>
}

interface SessionWindowsDeps {
  session: SessionExit
  sessionWindow: Pick<SessionWindow, 'id' | 'open' | 'close' | 'show' | 'hide'>
  mainMenu: Pick<MainMenuWindow, 'settings' | 'show' | 'hide'>
  overlays: Pick<OverlayWindows, 'show' | 'hide'>
  toast: Pick<SharingNotificationController, 'closeNotification'>
  dialogs: Pick<Dialogs, 'closeDialog'>
  tutorial: Pick<TutorialWindows, 'closeOnboardingGame'>
  displayFollowing: Pick<DisplayFollowing, 'updateScreenBoundsAccordingToSettingsWindow'>
}

/** Puts the windows of a session in the place of the Main Menu, and the Main Menu back in theirs. */
export class SessionWindows {
  readonly #deps: SessionWindowsDeps
  /** Openings and closings take turns, so that a closing finds every window. */
  readonly #changes = new SerialTaskQueue()
  /** Lasts from a start until its windows begin to close. */
  #scope?: Scope

  constructor(deps: SessionWindowsDeps) {
    this.#deps = deps
  }

  isSessionInProgress(): boolean {
    return this.#scope !== undefined
  }

  /** Resolves when the windows exist. The session window's page starts the session itself. */
  async startOrvelleSession(start: SessionStart): Promise<void> {
    const { mainMenu, dialogs } = this.#deps
    const span = new ConnectionTrace().getTraceSpan(TraceStep.FRONTEND_CONNECTION)
    if (await mainMenu.settings?.didForcedUpdateOccur()) return mainMenu.show()
    void dialogs.closeDialog()
    if (this.#scope) return refuseSecondStart(span, this.#deps.sessionWindow.id === undefined)

    const scope = (this.#scope = new Scope())
    try {
      await this.#changes.add(() => this.#open(scope, start, span))
    } catch (error) {
      if (scope.hasEnded) return
      await this.#abandon(scope)
      throw error
    }
    span.finishSpan()
  }

  async closeSharingWindow(): Promise<void> {
    const { sessionWindow, mainMenu, overlays, toast, tutorial } = this.#deps
    this.#scope?.end()
    this.#scope = undefined
    await this.#changes.add(async () => {
      await sessionWindow.close()
      toast.closeNotification()
      await Promise.all([overlays.hide(), tutorial.closeOnboardingGame()])
      Promise.all([mainMenu.settings?.gotoUserView(), mainMenu.show(), mainMenu.settings?.sharingFinished()]).catch(
        (error: unknown) => reportError('Error returning to the main menu after a session.', error),
      )
    })
  }

  showSettingsOrSharing(): Promise<void> {
    const { sessionWindow, mainMenu } = this.#deps
    return sessionWindow.id === undefined ? mainMenu.show() : sessionWindow.show()
  }

  async goToMainMenuFromSharing(): Promise<void> {
    await Promise.all([this.#deps.sessionWindow.hide(), this.#deps.mainMenu.show()]).catch((error: unknown) =>
      reportError('Error returning to main menu from sharing UI.', error),
    )
  }

  async goBackToActiveSession(): Promise<void> {
    await Promise.all([this.#deps.mainMenu.hide(), this.#deps.sessionWindow.show()]).catch((error: unknown) =>
      reportError('Error returning to active session from main menu.', error),
    )
  }

  async #open(scope: Scope, { userProfile, ...request }: SessionStart, span: TraceSpan): Promise<void> {
    const { sessionWindow, mainMenu, displayFollowing } = this.#deps
    const displaySpan = span.startSpan(TraceStep.UPDATE_SCREEN_BOUNDS)
    await scope.wait(displayFollowing.updateScreenBoundsAccordingToSettingsWindow())
    displaySpan.finishSpan()

    const windowSpan = span.startSpan(TraceStep.OPEN_SHARING_UI)
    const { wcId } = await scope.wait(sessionWindow.open(request.localAppSettings.isSharingAOT))
    windowSpan.finishSpan()
    // This also reports a crashed page, whose window stays open.
    scope.add(ownTransport().whenGone(wcId, () => void this.#abandon(scope)))

    void mainMenu.hide()
    scope.after(showDelayMs, () => void sessionWindow.show())
    galleryClient()
      .connectToOrvelle({ ...request, localUser: userProfile })
      .catch((error: unknown) => {
        if (scope.hasEnded)
          return logger.info('Previous session start eventually errored out after being canceled, ignore')
        if (error instanceof HostGoneError) return // The loss of the window abandons the session.
        logger.report(`startOrvelleSession(): sharing.connectToOrvelle() failed: ${error}`, error)
        scope.after(failedConnectDelayMs, () => void this.#abandon(scope))
      })
    await this.#deps.overlays.show()
  }

  /** Ends the session and closes its windows, unless another caller closes them first. */
  async #abandon(scope: Scope): Promise<void> {
    await withTimeout(this.#deps.session.leaveSession(), leaveLimitMs).catch((error: unknown) =>
      logger.warn(`Closing the session's windows before the leave has ended: ${error}`),
    )
    if (!scope.hasEnded) await this.closeSharingWindow()
  }
}

function refuseSecondStart(span: TraceSpan, isConnecting: boolean): void {
  const lines = [
    'Trying to start a Orvelle session even though one is already being started.',
    'This will lead to failure and sadness.',
    isConnecting ? '(was still connecting)' : '(session is running)',
  ]
  span.warn(lines.join('\n'))
  reportMessage('Called frontend-controller startOrvelleSession() with session in progress')
}

import { browserWindowOrvelle } from '@orvelle/lib-ipc/contracts/browser-window-orvelle.ts'
import type { LocalAppSettings, UserSettingsTab } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import type { OrvelleJoinRequest, OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import type { PermissionInstruction } from '@orvelle/lib-ipc/contracts/types/onboarding.ts'
import type { ScreenBoundsRecord } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { TranscriptionStartedBy } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { windowCreationService } from '@orvelle/lib-ipc/contracts/window-creation-service.ts'
import { STARTED_BY } from '@orvelle/lib-ipc/helpers/app-constants.ts'
import { reportMessage } from '@orvelle/lib-ipc/logging/error-report-client.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import type { ScreenBounds } from '../display/screen-bounds.ts'
import { Dialogs } from './dialogs.ts'
import { MainMenuWindow } from './main-menu-window.ts'
import { SessionWindow } from './session-window.ts'
import { TutorialWindow } from './tutorial-window.ts'

const logger = rootLogger.namespace('frontend-controller')
const creation = createProxy(windowCreationService)
const windows = createProxy(browserWindowOrvelle)
const tabDelayMs = 20
const sessionWindowDelayMs = 500
const failedSessionDelayMs = 800

/** Decides which of the application's windows exist, where they stand and which of them is shown. */
export class FrontendController {
  readonly #screenBounds: ScreenBounds
  readonly #mainMenu: MainMenuWindow
  readonly #dialogs: Dialogs
  readonly #tutorial: TutorialWindow
  readonly #sessionWindow: SessionWindow
  #isSessionStarting = false
  #isConfettiOpening = false
  #orvelleForInvite: OrvelleRecord | null = null

  constructor(screenBounds: ScreenBounds) {
    this.#screenBounds = screenBounds
    this.#mainMenu = new MainMenuWindow(screenBounds, () => void this.#dialogs.close())
    this.#dialogs = new Dialogs(screenBounds, this.#mainMenu)
    this.#tutorial = new TutorialWindow(screenBounds)
    this.#sessionWindow = new SessionWindow(screenBounds, () => void this.#mainMenu.show())
  }

  openMainMenu(): Promise<void> {
    return this.#mainMenu.open()
  }

  /** Lets the Main Menu end the calls that are ringing. */
  async onAppQuit(): Promise<void> {
    await this.#mainMenu.settings?.onAppQuit()
  }

  getScreenBounds(): ScreenBoundsRecord {
    return { ...this.#screenBounds }
  }

  /** Opens the session window, whose page then starts the session itself. */
  async startOrvelleSession({
    userProfile,
    localAppSettings,
    ...request
  }: OrvelleJoinRequest & { userProfile: UserProfile; localAppSettings: LocalAppSettings }): Promise<void> {
    if (this.#isSessionStarting || this.#sessionWindow.isOpen) {
      reportMessage('Called frontend-controller startOrvelleSession() with session in progress')
      return
    }
    this.#isSessionStarting = true
    try {
      void this.#dialogs.close()
      await this.#mainMenu.bringWorkToItsDisplay()
      const gallery = await this.#sessionWindow.open(localAppSettings.isSharingAOT)
      void this.#mainMenu.hide()
      setTimeout(() => void this.#sessionWindow.show(), sessionWindowDelayMs)
      gallery.connectToOrvelle({ ...request, localUser: userProfile, localAppSettings }).catch((error: unknown) => {
        const text = `startOrvelleSession(): sharing.connectToOrvelle() failed: ${error}`
        logger.error(text, { [errorTrackingKey]: error })
        setTimeout(() => void this.closeSharingWindow(), failedSessionDelayMs)
      })
    } finally {
      this.#isSessionStarting = false
    }
  }

  /** The Main Menu comes back in its place. */
  closeSharingWindow(): Promise<void> {
    return this.#sessionWindow.close()
  }

  showSettingsOrSharing(): Promise<void> {
    return this.#sessionWindow.isOpen ? this.#sessionWindow.show() : this.#mainMenu.show()
  }

  async openJoinOrvelleSheet(): Promise<void> {
    await this.#mainMenu.settings?.showSheet('join-orvelle')
  }

  async openCreateOrvelleSheet(): Promise<void> {
    await this.#mainMenu.settings?.showSheet('create-orvelle')
  }

  closeDialog(): Promise<void> {
    return this.#dialogs.close()
  }

  async openPermissionsDialog(instruction: PermissionInstruction): Promise<void> {
    const { ids } = await this.#dialogs.open('permissions-dialog')
    await windows.sendToWebContents(ids.wcId, 'displayInstruction', instruction)
  }

  async openPairshellConfirmationDialog(): Promise<void> {
    await this.#dialogs.open('pairshell-confirmation-dialog')
  }

  async openUserSettingsDialog(tab: UserSettingsTab): Promise<void> {
    const open = this.#dialogs.find('user-settings-dialog')
    if (open) {
      await windows.sendToWebContents(open.ids.wcId, 'tab', tab)
      await windows.fadeIn(open.ids.bwId)
      return
    }
    const { ids } = await this.#dialogs.open('user-settings-dialog')
    setTimeout(() => void windows.sendToWebContents(ids.wcId, 'tab', tab), tabDelayMs)
  }

  async openEmailSignInDialog(): Promise<void> {
    await this.#dialogs.open('email-signin-dialog')
  }

  setOrvelleForInvite(orvelle: OrvelleRecord): void {
    this.#orvelleForInvite = orvelle
  }

  getOrvelleForInvite(): OrvelleRecord | null {
    return this.#orvelleForInvite
  }

  async openEmailInviteDialog(): Promise<number> {
    const { ids } = await this.#dialogs.open('email-invite-dialog')
    return ids.bwId
  }

  async openQualityDialog(): Promise<number> {
    const { ids } = await this.#dialogs.open('call-quality-dialog')
    return ids.bwId
  }

  async openFeedbackDialog(): Promise<void> {
    await this.#dialogs.open('user-feedback')
  }

  openInviteYourTeam(): void {
    this.#dialogs
      .open('invite-your-team')
      .catch((error: unknown) => logger.error('Failed to open the invitation dialog', { [errorTrackingKey]: error }))
  }

  async openTranscriptionStartedDialog(startedBy: TranscriptionStartedBy): Promise<void> {
    const size = { width: 327, height: startedBy === 'user' ? 179 : 218 }
    await this.#dialogs.open('auto-transcript-dialog', { size, queryParams: { [STARTED_BY]: startedBy } })
  }

  async openOnboardingDialog({ waitForClose = false, permissionCheck = false } = {}): Promise<void> {
    const open = this.#dialogs.find('user-onboarding')
    console.log('[frontend] open onboarding requested. Onboarding exists:', open !== undefined)
    const queryParams = { 'needs-permission-check': String(permissionCheck) }
    const dialog = open ?? (await this.#dialogs.open('user-onboarding', { queryParams }))
    if (waitForClose) await dialog.closed
  }

  openOnboardingGame(): Promise<{ wid?: number; bwid: number }> {
    return this.#tutorial.open()
  }

  closeOnboardingGame(): Promise<void> {
    return this.#tutorial.close()
  }

  async openOnboardingConfetti(won = false): Promise<void> {
    if (this.#isConfettiOpening) return
    this.#isConfettiOpening = true
    try {
      const zoom = await this.#screenBounds.getZoomFactor()
      const { bounds: display } = this.#screenBounds.display
      const bounds = { ...display, x: display.x + 1 }
      await creation.createWindow('onboarding-confetti', { bounds, zoom, queryParams: { won: String(won) } })
    } finally {
      this.#isConfettiOpening = false
    }
  }
}

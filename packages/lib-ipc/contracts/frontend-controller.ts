import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { LocalAppSettings, UserSettingsTab } from './types/preferences.ts'
import type { OrvelleJoinRequest, OrvelleRecord } from './types/rooms.ts'
import type { PermissionInstruction } from './types/onboarding.ts'
import type { PopoverBoundsInfo } from './types/windows.ts'
import type { RemoteControlHint } from './types/surfaces.ts'
import type { ScreenBoundsRecord } from './types/displays.ts'
import type { TranscriptionStartedBy } from './types/session.ts'
import type { UserProfile } from './types/accounts.ts'

/** Decides which windows exist, where they are and which of them is shown. */
export interface FrontendController {
  startOrvelleSession(
    start: OrvelleJoinRequest & { userProfile: UserProfile; localAppSettings: LocalAppSettings },
  ): Promise<void>
  closeSharingWindow(): Promise<void>
  closeDialog(): Promise<void>
  /** The room last set for the e-mail invite dialog. */
  getOrvelleForInvite(): Promise<OrvelleRecord | null>
  getScreenBounds(): Promise<ScreenBoundsRecord>
  openPermissionsDialog(instruction: PermissionInstruction): Promise<void>
  openPairshellConfirmationDialog(): Promise<void>
  openJoinOrvelleSheet(): Promise<void>
  openCreateOrvelleSheet(): Promise<void>
  openUserSettingsDialog(tab: UserSettingsTab): Promise<void>
  openEmailSignInDialog(): Promise<void>
  /** Returns the dialog's window id. */
  openEmailInviteDialog(): Promise<number>
  /** Returns the dialog's window id. */
  openQualityDialog(): Promise<number>
  openFeedbackDialog(): Promise<void>
  openOnboardingDialog(options?: { waitForClose?: boolean; permissionCheck?: boolean }): Promise<void>
  /** Returns the tutorial's native window id, if it has one, and its BrowserWindow id. */
  openOnboardingGame(): Promise<{ wid?: number; bwid: number }>
  closeOnboardingGame(): Promise<void>
  setOrvelleForInvite(orvelle: OrvelleRecord): Promise<void>
  showSettingsOrSharing(): Promise<void>
  goToMainMenuFromSharing(): Promise<void>
  goBackToActiveSession(): Promise<void>
  isSessionInProgress(): Promise<boolean>
  openOnboardingConfetti(won?: boolean): Promise<void>
  openInviteYourTeam(): Promise<void>
  setSharingAlwaysOnTop(isAlwaysOnTop: boolean): Promise<void>
  toggleSharingAlwaysOnTop(): Promise<void>
  openSharingNotification(): Promise<void>
  openSharingNotificationPopover(place: { popoverBoundsInfo: PopoverBoundsInfo }): Promise<void>
  updateRemoteControlHint(hint: RemoteControlHint): Promise<void>
  openTranscriptionStartedDialog(startedBy: TranscriptionStartedBy): Promise<void>
}

export const frontendController = defineService<FrontendController>('frontend-controller', {
  startOrvelleSession: 'function',
  closeSharingWindow: 'function',
  closeDialog: 'function',
  getOrvelleForInvite: 'function',
  getScreenBounds: 'function',
  openPermissionsDialog: 'function',
  openPairshellConfirmationDialog: 'function',
  openJoinOrvelleSheet: 'function',
  openCreateOrvelleSheet: 'function',
  openUserSettingsDialog: 'function',
  openEmailSignInDialog: 'function',
  openEmailInviteDialog: 'function',
  openQualityDialog: 'function',
  openFeedbackDialog: 'function',
  openOnboardingDialog: 'function',
  openOnboardingGame: 'function',
  closeOnboardingGame: 'function',
  setOrvelleForInvite: 'function',
  showSettingsOrSharing: 'function',
  goToMainMenuFromSharing: 'function',
  goBackToActiveSession: 'function',
  isSessionInProgress: 'function',
  openOnboardingConfetti: 'function',
  openInviteYourTeam: 'function',
  setSharingAlwaysOnTop: 'function',
  toggleSharingAlwaysOnTop: 'function',
  openSharingNotification: 'function',
  openSharingNotificationPopover: 'function',
  updateRemoteControlHint: 'function',
  openTranscriptionStartedDialog: 'function',
})

export const frontendControllerClient = windowHosted(frontendController, 'main')

import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { AppUpdate } from './types/machine.ts'
import type { CreateOrvelleOptions, OrvelleJoinRequest, OrvelleRecord } from './types/rooms.ts'
import type { InviteLink } from './types/invitations.ts'
import type { LocalAppSettings, UserSettingsTab } from './types/preferences.ts'
import type { OnboardingAction, OnboardingDecision, SheetName } from './types/onboarding.ts'
import type { UserProfile } from './types/accounts.ts'

type Switch = {
  [Name in keyof LocalAppSettings]-?: LocalAppSettings[Name] extends boolean ? Name : never
}[keyof LocalAppSettings]

/** The Main Menu's store, with the operations that other processes use. Each takes one argument at most. */
export interface Settings {
  start(user?: UserProfile): Promise<void>
  signInWithGoogle(): Promise<void>
  signInWithCustomLogin(login: { name: string; loginURL: string; prefillEmail: string }): Promise<void>
  /** Ends the calls that are ringing. */
  onAppQuit(): Promise<void>
  didForcedUpdateOccur(): Promise<boolean>
  getUserProfile(): Promise<UserProfile | null>
  getOrvelles(): Promise<OrvelleRecord[]>
  getLocalAppSettings(): Promise<LocalAppSettings>
  /** With `store` the profile is also saved in the cloud. */
  updateUserProfile(update: { profile: Partial<UserProfile>; store: boolean }): Promise<void>
  updateLocalAppSettings(changes: Partial<LocalAppSettings>): Promise<void>
  gotoOrvellesView(): Promise<void>
  gotoUserView(): Promise<void>
  gotoLogin(): Promise<void>
  gotoSplash(): Promise<void>
  gotoWaitingForEmailSignUp(): Promise<void>
  createOrvelle(options: CreateOrvelleOptions): Promise<OrvelleRecord | undefined>
  sharingFinished(): Promise<void>
  handleAppURL(link: { url: string; suppressAutoJoin?: boolean }): Promise<void>
  copyInviteLink(link: string): Promise<void>
  generateInviteLink(orvelle: OrvelleRecord): Promise<InviteLink | undefined>
  generateAndCopyInviteLink(orvelle: OrvelleRecord): Promise<void>
  joinOrvelle(request: OrvelleJoinRequest): Promise<void>
  joinOrvelleViaInviteId(invite: {
    inviteId: string
    suppressAutoJoin?: boolean
    fromSlack?: boolean
  }): Promise<OrvelleRecord | null>
  checkForUpdate(): Promise<AppUpdate | null>
  incrementUserSessions(): Promise<void>
  getNumberOfUserSessions(): Promise<number>
  showSheet(name: SheetName): Promise<void>
  /** Whether every address was invited; the Main Menu shows a failure itself. */
  inviteUsersWithEmail(invitation: { emails: string[]; inviteSource: string }): Promise<boolean>
  showFeedbackBanner(): Promise<void>
  hideFeedbackBanner(): Promise<void>
  onInviteYourTeamComplete(): Promise<void>
  handleInitialOnboardingDecision(decision: OnboardingDecision): Promise<void>
  onUserFinishedAVCheck(): Promise<void>
  onUserFinishedSessionOnboarding(): Promise<void>
  trackOnboardingProgress(step: { action: OnboardingAction; payload?: Record<string, unknown> }): Promise<void>
  openInviteUsers(): Promise<void>
  openUserSettings(tab?: UserSettingsTab): Promise<void>
  maybeGotoWhatsNewView(view: { version: string; ignorePreviousView?: boolean }): Promise<void>
  onUserSawOnboarding(): Promise<void>
  getJoinLastOrvelleOnLaunch(): Promise<boolean>
  setJoinLastOrvelleOnLaunch(join: boolean): Promise<void>
  toggleUserSetting(name: Switch): Promise<void>
}

export const settings = defineService<Settings>('settings', {
  start: 'function',
  signInWithGoogle: 'function',
  signInWithCustomLogin: 'function',
  onAppQuit: 'function',
  didForcedUpdateOccur: 'function',
  getUserProfile: 'function',
  getOrvelles: 'function',
  getLocalAppSettings: 'function',
  updateUserProfile: 'function',
  updateLocalAppSettings: 'function',
  gotoOrvellesView: 'function',
  gotoUserView: 'function',
  gotoLogin: 'function',
  gotoSplash: 'function',
  gotoWaitingForEmailSignUp: 'function',
  createOrvelle: 'function',
  sharingFinished: 'function',
  handleAppURL: 'function',
  copyInviteLink: 'function',
  generateInviteLink: 'function',
  generateAndCopyInviteLink: 'function',
  joinOrvelle: 'function',
  joinOrvelleViaInviteId: 'function',
  checkForUpdate: 'function',
  incrementUserSessions: 'function',
  getNumberOfUserSessions: 'function',
  showSheet: 'function',
  inviteUsersWithEmail: 'function',
  showFeedbackBanner: 'function',
  hideFeedbackBanner: 'function',
  onInviteYourTeamComplete: 'function',
  handleInitialOnboardingDecision: 'function',
  onUserFinishedAVCheck: 'function',
  onUserFinishedSessionOnboarding: 'function',
  trackOnboardingProgress: 'function',
  openInviteUsers: 'function',
  openUserSettings: 'function',
  maybeGotoWhatsNewView: 'function',
  onUserSawOnboarding: 'function',
  getJoinLastOrvelleOnLaunch: 'function',
  setJoinLastOrvelleOnLaunch: 'function',
  toggleUserSetting: 'function',
})

export const settingsClient = windowHosted(settings, 'settings', { timeoutMs: 30_000 })

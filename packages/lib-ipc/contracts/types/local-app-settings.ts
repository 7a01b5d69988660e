import type { FriendEntry } from './friend-entry.ts'
import type { OrvelleJoinRequest } from './orvelle-join-request.ts'
import type { SharingNotificationPreference } from './sharing-notification-preference.ts'

/** The preferences and marks of this installation. */
export interface LocalAppSettings {
  launchOnLogin: boolean
  joinOnLaunch: boolean
  joinOnLaunchOrvelle: string | null
  joinLastOrvelleOnLaunch: boolean
  windowSharingSelectionOnLaunch: boolean
  allowRemoteControlOnLaunch: boolean
  allowRemoteControlOfReceivedWindowsOnLaunch: boolean
  autoJoinInvitedOrvelle: boolean
  showInMenuBar: boolean
  useNoiseReduction: boolean
  useBackgroundBlurring: boolean
  theme: string
  sharedDisplay: string
  displays: unknown[]
  /** Room ids with the time of their last use. */
  mostRecentOrvelles: Record<string, string>
  /** The join that missing permissions interrupted. */
  activePermissionsCheck: OrvelleJoinRequest | null
  numberOfUserSessions: number
  staleFriends?: FriendEntry[]
  /** Of the rooms and of the collaborators. */
  panelHeightPercentages: [number, number]
  shouldShowFeedbackBanner: boolean
  hasCompletedAppOnboarding: boolean
  hasCompletedSessionOnboarding: boolean
  hasCompletedAvCheck: boolean
  hasSeenInviteYourTeam: boolean
  hasSeenOnboardingTooltips: boolean
  hasSeenBTFTooltip: boolean
  numTimesShownSharingOverlay: number
  numTimesShownOnboarding: number
  pendingAppURLs: string[]
  keyboardShortcutsEnabled: boolean
  /** By version. */
  hasSeenWhatsNew: Record<string, boolean>
  compactUiOnShare: boolean
  /** The session window stays above other windows. */
  isSharingAOT: boolean
  sharingNotificationPreference: SharingNotificationPreference
}

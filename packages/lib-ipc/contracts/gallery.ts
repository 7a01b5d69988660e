import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { AudioLevelEvent } from './types/conference.ts'
import type { CallQualityDescriptor } from './types/call-quality.ts'
import type { ContextMenu, SessionUser } from './types/session.ts'
import type { LocalAppSettings, SharingNotificationPreference } from './types/preferences.ts'
import type { OnboardingTooltip, OnboardingVideo, SessionOnboardingState } from './types/onboarding.ts'
import type { OrvelleJoinRequest, OrvelleRecord } from './types/rooms.ts'
import type { RemoteWindowInfo } from './types/surfaces.ts'
import type { SharedWindowEntry } from './types/sharing.ts'
import type { UserProfile } from './types/accounts.ts'

/** The session window's store: its operations, each with one argument at most, and its state. */
export interface Gallery {
  addTransparentBorder(): Promise<void>
  bringOnboardingToFront(): Promise<void>
  bringToFrontAndMaybeFollow(user: SessionUser): Promise<void>
  bringToFrontByJid(jid: string): Promise<void>
  changeCamera(deviceId: string): Promise<void>
  changeMicrophone(deviceId: string): Promise<void>
  changeSpeakers(deviceId: string): Promise<void>
  closeContextMenu(): Promise<void>
  /** With `quiet` the tutorial continues. */
  closeOnboardingGame(quiet?: boolean): Promise<void>
  connectToOrvelle(
    request: OrvelleJoinRequest & { localUser: UserProfile; localAppSettings: LocalAppSettings },
  ): Promise<void>
  createPairshell(): Promise<void>
  createGameWindow(): Promise<void>
  createShareBox(): Promise<void>
  cycleViewBackward(): Promise<void>
  cycleViewForward(): Promise<void>
  disableRemoteControl(): Promise<void>
  disableScreenStream(user: SessionUser): Promise<void>
  disableUserDevices(): Promise<void>
  enableRemoteControl(): Promise<void>
  exitTour(): Promise<void>
  exitTutorial(): Promise<void>
  getActiveOrvelle(): Promise<OrvelleRecord | null>
  getPeopleSharing(): Promise<SessionUser[] | null>
  highlightWindow(): Promise<void>
  /** Called when the session has lost its connection to the servers. */
  interrupted(): Promise<void>
  leave(): Promise<void>
  maybeGetOutOfTheWay(): Promise<void>
  maybeIncrementNumberOfUserSessions(): Promise<void>
  maybeNotifyTicTacToeRemoteUserJoined(): Promise<void>
  maybePlayOnboardingVideo(): Promise<void>
  maybeShowSharingOverlay(remoteWindows: RemoteWindowInfo[]): Promise<void>
  muteAudio(user: SessionUser): Promise<void>
  /** Counted by product analytics unless `track` is false. */
  muteOnboardingVideo(track?: boolean): Promise<void>
  notifyTicTacToeBotLeft(): Promise<void>
  notifyTicTacToeStartGame(): Promise<void>
  notifyTicTacToeUserShared(): Promise<void>
  notifyTicTacToeUserUnshared(): Promise<void>
  onBotWonOnboardingGame(): Promise<void>
  onCallQualityChanged(quality: CallQualityDescriptor): Promise<void>
  onLocalSharedWindowsChangedDuringOnboarding(sharedWindows: ReadonlyMap<number, SharedWindowEntry>): Promise<void>
  onOnboardingGameDraw(): Promise<void>
  onRemoteUserAudioVolumeChange(event: AudioLevelEvent): Promise<void>
  onSessionUsersChanged(users: { localUser: SessionUser; remoteUsers: SessionUser[] }): Promise<void>
  onTicTacToeCompleted(): Promise<void>
  onTicTacToeTurnTaken(): Promise<void>
  onTicTacToeWindowClosed(): Promise<void>
  onUserSharedOnboardingGame(): Promise<void>
  onUserWonOnboardingGame(): Promise<void>
  openContextMenu(menu: ContextMenu): Promise<void>
  openInspector(): Promise<void>
  openInviteDialog(): Promise<void>
  openQualityDialog(): Promise<void>
  openUserSettings(): Promise<void>
  setCompactView(): Promise<void>
  setFakeRemoteUsers(count: number): Promise<void>
  setGalleryView(): Promise<void>
  setHorizontalView(): Promise<void>
  setOnboardingActive(): Promise<void>
  setVerticalView(): Promise<void>
  /** Called by the window itself, with the page's store. */
  setup(store: unknown): Promise<void>
  shareNewPairshell(): Promise<void>
  showBTFTooltip(): Promise<void>
  showOnboardingTooltips(): Promise<void>
  startOnboarding(): Promise<void>
  toggleAudio(user?: SessionUser): Promise<void>
  toggleChat(): Promise<void>
  toggleRemoteControl(): Promise<void>
  toggleStream(user?: SessionUser): Promise<void>
  toggleTour(isShown: boolean): Promise<void>
  toggleVideo(user?: SessionUser): Promise<void>
  unhighlightWindow(): Promise<void>
  unmuteAudio(user: SessionUser): Promise<void>
  unmuteOnboardingVideo(): Promise<void>
  updateSharingNotificationPreference(preference: SharingNotificationPreference): Promise<void>
  updateUseBackgroundBlur(isOn: boolean): Promise<void>
  breakJvbDataChannel(): Promise<void>

  activeCameraDeviceId: string | null
  activeMicDeviceId: string | null
  activeOnboardingVideo: OnboardingVideo | null
  callQualityDescriptor: CallQualityDescriptor | null
  canLeave: boolean
  channelName: string
  context: unknown
  contextMenu: ContextMenu | null
  orvelle: OrvelleRecord | null
  firstRemoteUserJoined: boolean
  hasIncrementedUserSessions: boolean
  isCallQualityBad: boolean
  leaveInProgress: boolean
  localAppSettings: LocalAppSettings | null
  localUser: SessionUser
  localUserProfile: UserProfile | null
  localUserSeen: boolean
  numPairshellsShared: number
  numLocalWindowsShared: number
  /** The ids of the tutorial's window; -1 until it opens. */
  onboardingIds: { wid: number; bwid: number }
  onboardingManager: SessionOnboardingState
  onboardingTooltipLabel: OnboardingTooltip | null
  onboardingVideoMuted: boolean
  remoteControlEnabled: boolean
  remoteUsers: SessionUser[]
  /** Who shares how many windows, by endpoint id in the capture conference. */
  sharedWindowMap: ReadonlyMap<string, { lastShare: number; numShared: number }>
  sharingEntireDesktop: boolean
  speakerDeviceId: string | null
  togglingAudio: boolean
  togglingVideo: boolean
  usersWhoRecentlyShared: SessionUser[]
}

export const gallery = defineService<Gallery>('gallery', {
  addTransparentBorder: 'function',
  bringOnboardingToFront: 'function',
  bringToFrontAndMaybeFollow: 'function',
  bringToFrontByJid: 'function',
  changeCamera: 'function',
  changeMicrophone: 'function',
  changeSpeakers: 'function',
  closeContextMenu: 'function',
  closeOnboardingGame: 'function',
  connectToOrvelle: 'function',
  createPairshell: 'function',
  createGameWindow: 'function',
  createShareBox: 'function',
  cycleViewBackward: 'function',
  cycleViewForward: 'function',
  disableRemoteControl: 'function',
  disableScreenStream: 'function',
  disableUserDevices: 'function',
  enableRemoteControl: 'function',
  exitTour: 'function',
  exitTutorial: 'function',
  getActiveOrvelle: 'function',
  getPeopleSharing: 'function',
  highlightWindow: 'function',
  interrupted: 'function',
  leave: 'function',
  maybeGetOutOfTheWay: 'function',
  maybeIncrementNumberOfUserSessions: 'function',
  maybeNotifyTicTacToeRemoteUserJoined: 'function',
  maybePlayOnboardingVideo: 'function',
  maybeShowSharingOverlay: 'function',
  muteAudio: 'function',
  muteOnboardingVideo: 'function',
  notifyTicTacToeBotLeft: 'function',
  notifyTicTacToeStartGame: 'function',
  notifyTicTacToeUserShared: 'function',
  notifyTicTacToeUserUnshared: 'function',
  onBotWonOnboardingGame: 'function',
  onCallQualityChanged: 'function',
  onLocalSharedWindowsChangedDuringOnboarding: 'function',
  onOnboardingGameDraw: 'function',
  onRemoteUserAudioVolumeChange: 'function',
  onSessionUsersChanged: 'function',
  onTicTacToeCompleted: 'function',
  onTicTacToeTurnTaken: 'function',
  onTicTacToeWindowClosed: 'function',
  onUserSharedOnboardingGame: 'function',
  onUserWonOnboardingGame: 'function',
  openContextMenu: 'function',
  openInspector: 'function',
  openInviteDialog: 'function',
  openQualityDialog: 'function',
  openUserSettings: 'function',
  setCompactView: 'function',
  setFakeRemoteUsers: 'function',
  setGalleryView: 'function',
  setHorizontalView: 'function',
  setOnboardingActive: 'function',
  setVerticalView: 'function',
  setup: 'function',
  shareNewPairshell: 'function',
  showBTFTooltip: 'function',
  showOnboardingTooltips: 'function',
  startOnboarding: 'function',
  toggleAudio: 'function',
  toggleChat: 'function',
  toggleRemoteControl: 'function',
  toggleStream: 'function',
  toggleTour: 'function',
  toggleVideo: 'function',
  unhighlightWindow: 'function',
  unmuteAudio: 'function',
  unmuteOnboardingVideo: 'function',
  updateSharingNotificationPreference: 'function',
  updateUseBackgroundBlur: 'function',
  breakJvbDataChannel: 'function',
  activeCameraDeviceId: 'value',
  activeMicDeviceId: 'value',
  activeOnboardingVideo: 'value',
  callQualityDescriptor: 'value',
  canLeave: 'value',
  channelName: 'value',
  context: 'value',
  contextMenu: 'value',
  orvelle: 'value',
  firstRemoteUserJoined: 'value',
  hasIncrementedUserSessions: 'value',
  isCallQualityBad: 'value',
  leaveInProgress: 'value',
  localAppSettings: 'value',
  localUser: 'value',
  localUserProfile: 'value',
  localUserSeen: 'value',
  numPairshellsShared: 'value',
  numLocalWindowsShared: 'value',
  onboardingIds: 'value',
  onboardingManager: 'value',
  onboardingTooltipLabel: 'value',
  onboardingVideoMuted: 'value',
  remoteControlEnabled: 'value',
  remoteUsers: 'value',
  sharedWindowMap: 'value',
  sharingEntireDesktop: 'value',
  speakerDeviceId: 'value',
  togglingAudio: 'value',
  togglingVideo: 'value',
  usersWhoRecentlyShared: 'value',
})

export const galleryClient = windowHosted(gallery, 'gallery', { timeoutMs: 30_000, unlimited: ['connectToOrvelle'] })

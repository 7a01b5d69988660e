import { defineService, eventFunctions } from '../rpc/service-descriptor.ts'
import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { BackendRole, CallParticipant } from './types/conference.ts'
import type { CallQualityDescriptor } from './types/call-quality.ts'
import type { ChatMessage } from './types/chat.ts'
import type { DisplayChangeRequest } from './types/displays.ts'
import type { LocalAppSettings } from './types/preferences.ts'
import type { OrvelleRecord, SessionStartedBy } from './types/rooms.ts'
import type { RemoteWindowInfo } from './types/surfaces.ts'
import type { SessionConnectionState, SessionInProgress, SessionUser } from './types/session.ts'
import type { SharedWindowEntry, SharingSpec } from './types/sharing.ts'
import type { UserProfile } from './types/accounts.ts'

type SessionEvents = {
  'local-shared-windows-changed': [sharedWindows: ReadonlyMap<number, SharedWindowEntry>]
  'remote-shared-windows-changed': [remoteWindows: RemoteWindowInfo[]]
  'following-changed': [deviceId: string | null]
  'transcription-available-changed': [isAvailable: boolean]
  'transcription-auto-start-changed': [startsByItself: boolean]
  /** The overall level of the call quality has changed. */
  OVERALL_QUALITY: [quality: CallQualityDescriptor]
  /** Any part of the call quality has changed. */
  ANY_PART: [quality: CallQualityDescriptor]
}

/** The session in a room: its members, what they share, and how it starts and ends. */
export interface SessionApi extends Emits<SessionEvents> {
  getRemoteControlEnabledOfOurSharedWindows(): Promise<boolean>
  setRemoteControlEnabledOfOurSharedWindows(isEnabled: boolean): Promise<void>
  /** Whether windows that others share open in control mode. */
  setDefaultRemoteControlReceivedEnabled(isEnabled: boolean): Promise<void>
  isSessionInProgress(): Promise<boolean>
  startNewSession(userProfile: UserProfile, orvelle: OrvelleRecord, localAppSettings: LocalAppSettings): Promise<void>
  switchSession(
    userProfile: UserProfile,
    orvelle: OrvelleRecord,
    localAppSettings: LocalAppSettings,
    sessionStartedBy: SessionStartedBy,
  ): Promise<void>
  createPairshell(): Promise<void>
  /** Each of the two conferences reports the local user's endpoint id. */
  setJitsiId(id: string, isCapturer: boolean): Promise<void>
  /** Each of the two conferences reports that it has connected to its server, and then that it has joined its room. */
  onJoinStep(): Promise<void>
  leaveSession(errorTeardown?: boolean): Promise<void>
  /** Returns whether the message was sent. */
  sendChatMessage(message: ChatMessage): Promise<boolean>
  /** Called when a conference has lost its connection to the server. */
  backendDisconnect(): Promise<void>
  deactivateAudio(user: SessionUser): Promise<void>
  activateAudio(user: SessionUser): Promise<void>
  onLocalVideoChanged(isEnabled: boolean): Promise<void>
  activateStream(user: SessionUser): Promise<void>
  deactivateStream(user: SessionUser): Promise<void>
  startSharingWindow(wid: number): Promise<void>
  stopSharingWindow(wid: number): Promise<void>
  stopSharingAllPairshells(): Promise<void>
  /** Starts sharing as soon as the local user is able to. */
  requestToShare(spec: SharingSpec): Promise<void>
  trackSharedWindows(sharedWindows: ReadonlyMap<number, SharedWindowEntry>): Promise<void>
  publishLocalSharedWindows(sharedWindows: ReadonlyMap<number, SharedWindowEntry>): Promise<void>
  publishRemoteSharedWindows(): Promise<void>
  onWindowZoomChanged(windowId: number, zoomFactor: number): Promise<void>
  toggleRemoteWindowMaximized(canonicalId: string): Promise<void>
  sendRtcMetrics(data: [name: string, value: unknown], timestamp: number, tags: string[]): Promise<void>
  updateUsersOfFrontend(): Promise<void>
  startMouseMonitoring(): Promise<void>
  updateVisibilityOfRemoteMice(): Promise<void>
  getLocalWindowCount(): Promise<number>
  localColorId(): Promise<number | null>
  minimizeAllLocalWindows(): Promise<void>
  inspectorState(): Promise<{
    connectionState: SessionConnectionState
    session?: SessionInProgress
    sharingHandlesEnabled: boolean
  }>
  shareWindowsOrDisplay(localUser: SessionUser, spec: SharingSpec): Promise<void>
  sendFeedback(rating: number, useCase: string, comment: string): Promise<void>
  submitLogToTolvane(): Promise<void>
  /** With `follow`, a sharer's windows are stacked as on the sharer's desktop. */
  bringToFront(user: SessionUser, follow?: boolean): Promise<void>
  changeDisplay(request: DisplayChangeRequest): Promise<void>
  localUserJid(): Promise<string | null>
  getActiveOrvelleId(): Promise<string | null>
  getSessionStartTime(): Promise<Date | null>
  setJitsiMeetingUniqueId(meetingId: string): Promise<void>
  getJitsiMeetingUniqueId(): Promise<string | null>
  getLocalJitsiId(): Promise<string | null>
  getDeviceId(): Promise<string | null>
  showSharingInstructionsOverlay(remoteWid: number, userName: string): Promise<void>
  getRemoteSharedWindows(): Promise<RemoteWindowInfo[]>
  getRemotePairshellWindows(): Promise<RemoteWindowInfo[]>
  hasParticipant(jid: string): Promise<boolean>
  addParticipantToCall(participant: CallParticipant): Promise<void>
  removeParticipantFromCall(participant: { jid: string; source: BackendRole }): Promise<void>
  getFollowingDeviceId(): Promise<string | null>
  getFollowingUser(): Promise<SessionUser | null>
  isFollowing(user: SessionUser): Promise<boolean>
  setFollowing(user: SessionUser): Promise<void>
  clearFollowing(): Promise<void>
  isTranscriptionAvailable(): Promise<boolean>
}

export const sessionApi = defineService<SessionApi>('session-api', {
  getRemoteControlEnabledOfOurSharedWindows: 'function',
  setRemoteControlEnabledOfOurSharedWindows: 'function',
  setDefaultRemoteControlReceivedEnabled: 'function',
  isSessionInProgress: 'function',
  startNewSession: 'function',
  switchSession: 'function',
  createPairshell: 'function',
  setJitsiId: 'function',
  onJoinStep: 'function',
  leaveSession: 'function',
  sendChatMessage: 'function',
  backendDisconnect: 'function',
  deactivateAudio: 'function',
  activateAudio: 'function',
  onLocalVideoChanged: 'function',
  activateStream: 'function',
  deactivateStream: 'function',
  startSharingWindow: 'function',
  stopSharingWindow: 'function',
  stopSharingAllPairshells: 'function',
  requestToShare: 'function',
  trackSharedWindows: 'function',
  publishLocalSharedWindows: 'function',
  publishRemoteSharedWindows: 'function',
  onWindowZoomChanged: 'function',
  toggleRemoteWindowMaximized: 'function',
  sendRtcMetrics: 'function',
  updateUsersOfFrontend: 'function',
  startMouseMonitoring: 'function',
  updateVisibilityOfRemoteMice: 'function',
  getLocalWindowCount: 'function',
  localColorId: 'function',
  minimizeAllLocalWindows: 'function',
  inspectorState: 'function',
  shareWindowsOrDisplay: 'function',
  sendFeedback: 'function',
  submitLogToTolvane: 'function',
  bringToFront: 'function',
  changeDisplay: 'function',
  localUserJid: 'function',
  getActiveOrvelleId: 'function',
  getSessionStartTime: 'function',
  setJitsiMeetingUniqueId: 'function',
  getJitsiMeetingUniqueId: 'function',
  getLocalJitsiId: 'function',
  getDeviceId: 'function',
  showSharingInstructionsOverlay: 'function',
  getRemoteSharedWindows: 'function',
  getRemotePairshellWindows: 'function',
  hasParticipant: 'function',
  addParticipantToCall: 'function',
  removeParticipantFromCall: 'function',
  getFollowingDeviceId: 'function',
  getFollowingUser: 'function',
  isFollowing: 'function',
  setFollowing: 'function',
  clearFollowing: 'function',
  ...eventFunctions,
  isTranscriptionAvailable: 'function',
})

export const sessionApiClient = windowHosted(sessionApi, 'main', {
  timeoutMs: 30_000,
  unlimited: ['startNewSession', 'switchSession'],
})

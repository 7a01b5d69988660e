import { Scope } from '@orvelle/lib-base/scope.ts'
import { galleryClient, type KeptOfCall } from '@orvelle/lib-ipc/contracts/gallery.ts'
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { CallParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { LocalAppSettings } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import {
  SessionConnectionState,
  type SessionInProgress,
  type SessionUser,
} from '@orvelle/lib-ipc/contracts/types/session.ts'
import { NoSessionError } from '@orvelle/lib-ipc/helpers/join-error.ts'
import type { SessionDB } from './membership/session-db.ts'
import { localUserOf } from './session-users.ts'

/** The state of one stay in a room, from the start of the join to the end of the leave. */
export class Session implements Omit<SessionInProgress, 'remoteUsers'> {
  /** Ends when the leave begins. */
  readonly scope = new Scope()
  /** Ends as soon as both conferences have reported the local endpoint id, or the start has failed. */
  readonly joining = this.scope.child()
  readonly orvelle: OrvelleRecord
  readonly profile: UserProfile
  readonly settings: LocalAppSettings
  readonly localUser: SessionUser
  /** What the audio/video conference last reported, by endpoint id. That makes nobody a member: `Peers` has the members. */
  readonly avReports = new Map<string, CallParticipant>()
  readonly remoteUsersSeen = new Set<string>()
  inlineWindowControls = true
  followingDeviceId: string | null = null
  startTime?: Date
  jitsiMeetingUniqueId?: string
  membership?: SessionDB
  /** The local user is in the room's record. */
  hasJoined = false
  /** It goes on with a call that was lost for a moment. */
  isContinued = false
  /**
   * The start has failed. The session window tells the user, and then leaves. A refusal by the cloud is final: the room has
   * gone, or the user has no right to it.
   */
  failure?: 'refused' | 'other'
  /** A conference has lost its server. */
  isInterrupted = false
  /** For the case that a lost call comes back. */
  kept: KeptOfCall = { settings: {}, isChatOpen: false }
  /** Why this call couldn't be entered again after a loss, in words for the user. */
  refusal?: string
  /** Somebody has asked to leave, if only after the server was lost. */
  isUnwanted = false
  /** The configuration script of the conference server. */
  configAddress?: string
  /** Starts the time limit of the join anew. Set while the session connects. */
  onJoinStep?: () => void
  #window?: ReturnType<typeof galleryClient>
  readonly startedAt = performance.now()

  constructor(profile: UserProfile, orvelle: OrvelleRecord, settings: LocalAppSettings, deviceId: string) {
    this.profile = profile
    this.orvelle = orvelle
    this.settings = settings
    this.localUser = localUserOf(profile, deviceId)
  }

  get state(): SessionConnectionState {
    if (this.scope.hasEnded) return SessionConnectionState.DISCONNECTING
    return this.hasJoined ? SessionConnectionState.CONNECTED : SessionConnectionState.CONNECTING
  }

  /** Whether its loss takes the user out of a call, and isn't just a failed join. */
  get wasInCall(): boolean {
    return this.hasJoined || this.isContinued
  }

  /** The session window's service; throws if there is no such window. */
  get window(): ReturnType<typeof galleryClient> {
    return (this.#window ??= galleryClient())
  }

  /** Ends the timers, listeners and peers of the session, and rejects a start that is still waiting. */
  end(): void {
    this.scope.end(new NoSessionError())
  }
}

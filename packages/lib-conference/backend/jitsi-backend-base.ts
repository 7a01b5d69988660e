import type { Main } from '@orvelle/lib-ipc/contracts/main.ts'
import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { BackendRole } from '@orvelle/lib-ipc/contracts/types/backend-role.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference-open-params.ts'
import type { Logger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import type { DelegatingEventEmitter } from '@orvelle/lib-ipc/rpc/delegating-event-emitter.ts'
import type { Conference } from '../conference/conference.ts'
import type { LocalTrack, Participant, Track } from '../library/conference-library.ts'
import type { BackendEvents } from './backend-event.ts'
import type { BackendHost } from './backend-host.ts'
import type { ConferenceConnectOptions } from './conference-connect-options.ts'

export interface ConferenceJoinOptions {
  muteMicOnJoin?: boolean
  connect: ConferenceConnectOptions
}

/**
 * What both conferencing backends have in common. A backend's `open` takes `this.stay` first, checks it with
 * `throwIfAborted` after every wait of its own and hands it to `openJitsi`: a leave ends it.
 */
export declare abstract class JitsiBackendBase extends DelegatingEventEmitter<BackendEvents> {
  constructor(role: BackendRole, host: BackendHost)

  protected readonly role: BackendRole
  protected readonly logger: Logger
  protected conference?: Conference
  protected sessionAPI?: Client<SessionApi>
  /** To be set before the conference is made. */
  protected mainWebContentsProxy?: Client<Main>
  protected audioTrack?: LocalTrack
  protected muteLocalUserOnJoin: boolean
  protected get stay(): AbortSignal
  get isJoined(): boolean

  protected openJitsi(
    stay: AbortSignal,
    roomName: string,
    devices: ('audio' | 'desktop')[],
    params: ConferenceOpenParams,
    options: ConferenceJoinOptions,
    trustBWE: boolean,
  ): Promise<void>
  /** Makes the clients that are missing. */
  protected ensureAll(): void
  /** Extend with the feature flag. */
  protected isP2pEnabled(): boolean | Promise<boolean>
  protected onTrackAdded(track: Track): void
  protected onTrackRemoved(track: Track): void
  protected onUserJoined(id: string, participant: Participant): Promise<void>
  protected onConferenceUniqueIdSet(meetingId: string): void
  protected isParticipantHidden(id: string): boolean
  protected getVideoTrackForUser(id: string): Track | undefined
  /** Starts the statistics of this process; at the start of each `open`. */
  protected installTracer(): void
  // … and the operations of the two services: leave, send, broadcast, muteAudio, getShard, selectTrack …
}

/** With the operations for chat and files, which only the capture backend serves: extend this one there. */
export declare abstract class ChatBackendBase extends JitsiBackendBase {}

import type { JitsiFacade } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import { BackendRole, type CallParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Emits, EventsOf } from '@orvelle/lib-base/emitter.ts'
import type { FeatureHandlers } from '../peers/peer-channel.ts'
import type { Peer } from '../peers/peer.ts'
import type { Peers } from '../peers/peers.ts'
import type { RemoteSurfaces } from '../viewing/remote-surfaces.ts'
import { listedUsers, remoteUserOf } from './session-users.ts'
import type { Session } from './session.ts'
import type { Sessions } from './sessions.ts'

const logger = rootLogger.namespace('session-api')

interface MembersDeps {
  sessions: Pick<Sessions, 'current' | 'require'>
  events: Pick<Emits<EventsOf<SessionApi>>, 'on'>
  peers: Pick<Peers, 'add' | 'remove'>
  viewing: { readonly members: ReadonlyMap<string, Pick<RemoteSurfaces, 'streamingState' | 'remoteWindows'>> }
  conferences: Pick<JitsiFacade, 'isAudioOn' | 'muteAudio' | 'unmuteAudio'>
  /** Creates what the features keep for a new member. */
  composePeer(peer: Peer): FeatureHandlers
}

/**
 * Takes the conferences' reports of who is there and keeps the session window's list up to date. Only the capture
 * conference makes a user a member; the audio/video conference merely adds to that list.
 */
export class Members {
  readonly #deps: MembersDeps

  constructor(deps: MembersDeps) {
    this.#deps = deps
    for (const event of ['local-shared-windows-changed', 'remote-shared-windows-changed'] as const) {
      deps.events.on(event, () => void this.updateUsersOfFrontend())
    }
  }

  hasParticipant(jid: string): boolean {
    return this.#deps.sessions.require().participants[BackendRole.Capture].has(jid)
  }

  addParticipantToCall(participant: CallParticipant): void {
    const session = this.#deps.sessions.require()
    if (session.scope.hasEnded) return
    const { source, jid } = participant
    const isNewMember = source === BackendRole.Capture && !this.hasParticipant(jid)
    session.participants[source].set(jid, participant)
    if (isNewMember) this.#addMember(session, participant)
    void this.updateUsersOfFrontend()
  }

  removeParticipantFromCall({ jid, source }: Pick<CallParticipant, 'jid' | 'source'>): void {
    const session = this.#deps.sessions.require()
    session.participants[source].delete(jid)
    if (source === BackendRole.Capture) {
      session.remoteUsers = session.remoteUsers.filter((user) => user.jid !== jid)
      this.#deps.peers.remove(jid)
    }
    void this.updateUsersOfFrontend()
  }

  async activateAudio({ isLocal }: SessionUser): Promise<void> {
    if (isLocal) await this.#deps.conferences.unmuteAudio()
    void this.updateUsersOfFrontend()
  }

  async deactivateAudio({ isLocal }: SessionUser): Promise<void> {
    if (isLocal) await this.#deps.conferences.muteAudio()
    void this.updateUsersOfFrontend()
  }

  /** Sends the whole list to the session window. Never rejects. */
  async updateUsersOfFrontend(): Promise<void> {
    const session = this.#deps.sessions.current
    if (!session || session.scope.hasEnded) return
    const { scope, localUser, participants } = session
    try {
      const unmuted = await scope.wait(this.#unmuted([localUser, ...listedUsers(participants)]))
      // The list is built after the wait, so a slow update can't bring back a member who has left meanwhile.
      const remoteUsers = listedUsers(participants)
      for (const user of [localUser, ...remoteUsers, ...session.remoteUsers]) {
        user.micEnabled = unmuted.has(user.avJid)
        const surfaces = this.#deps.viewing.members.get(user.jid)
        if (!surfaces) continue
        user.screenShareEnabled = surfaces.streamingState
        user.numSharedWindows = surfaces.remoteWindows.length
      }
      await scope.wait(session.window.onSessionUsersChanged({ localUser, remoteUsers }))
    } catch (error) {
      if (!scope.hasEnded) logger.report('Failed to update gallery view with new users', error)
    }
  }

  #addMember(session: Session, participant: CallParticipant): void {
    const { jid, name, colorId } = participant
    if (!name) logger.report('A user joined without a display name', undefined, { jid })
    if (typeof colorId !== 'number') logger.report('A user joined without a valid color ID', undefined, { jid })
    const user = remoteUserOf(participant)
    session.remoteUsers.push(user)
    session.remoteUsersSeen.add(jid)
    this.#deps.peers.add(session, user, this.#deps.composePeer)
  }

  /** The audio/video endpoint ids of those whose microphone is on. */
  async #unmuted(users: SessionUser[]): Promise<Set<string>> {
    const unmuted = new Set<string>()
    const ask = async ({ avJid }: SessionUser) => {
      try {
        if (await this.#deps.conferences.isAudioOn(avJid)) unmuted.add(avJid)
      } catch (error) {
        logger.warn('Failed to check if audio was on for participant', { avJid, error })
      }
    }
    await Promise.all(users.map(ask))
    return unmuted
  }
}

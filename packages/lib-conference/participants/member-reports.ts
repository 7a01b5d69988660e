import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { BackendRole, CallParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import type { LibraryConference, Participant } from '../library/conference-library.ts'
import {
  getParticipantPresence,
  type MemberPresence,
  presenceProperty,
  waitForParticipantPresence,
} from './presence.ts'

/** Tells the session who joins and leaves one conference. */
export class MemberReports {
  readonly #role: BackendRole
  readonly #conference: LibraryConference
  readonly #session: Client<SessionApi>
  readonly #logger

  constructor(role: BackendRole, conference: LibraryConference, session: Client<SessionApi>) {
    this.#role = role
    this.#conference = conference
    this.#session = session
    this.#logger = rootLogger.namespace(role)
  }

  /** Must be called synchronously from the event, because the presence follows in the same tick. */
  async onUserJoined(id: string, participant: Participant): Promise<void> {
    const uid = userIdOf(participant)
    if (participant.isHidden()) {
      const details = { uid, id }
      this.#logger.info('A hidden participant has joined (possibly recorder or transcriber - ignoring)', details)
      return
    }
    try {
      const presence = await waitForParticipantPresence(this.#conference, participant)
      const { colorId, version } = presence
      this.#logger.info('User joined call', { id, uid, colorId, version })
      this.#report(participant, presence)
    } catch {
      if (!this.#isPresent(participant)) return
      this.#logger.error('Failed to receive Orvelle presence event in time', { id, [errorTrackingKey]: true })
      this.#logger.warn('A potentially malicious or invalid client joined call')
      this.#report(participant)
    }
  }

  /** A member that is already known has changed, or its first presence was late. */
  async onUserPropertyChanged(participant: Participant, name: string): Promise<void> {
    if (name !== presenceProperty) return
    const isKnown = await this.#session.hasParticipant(participant.getId()).catch(() => false) // Rejects outside a session.
    const presence = getParticipantPresence(this.#conference, participant)
    if (isKnown && presence) this.#report(participant, presence)
  }

  onUserLeft(id: string, participant: Participant): void {
    const details = { uid: userIdOf(participant), id }
    if (participant.isHidden()) {
      this.#logger.info('A hidden participant has left (possibly recorder or transcriber - ignoring)', details)
      return
    }
    this.#logger.info('User left call', details)
    this.#send(this.#session.removeParticipantFromCall({ source: this.#role, jid: id }))
  }

  #report(participant: Participant, presence?: MemberPresence): void {
    if (this.#isPresent(participant)) {
      this.#send(this.#session.addParticipantToCall(callParticipantOf(this.#role, participant, presence)))
    }
  }

  /** A member who left during an await must not be added again. */
  #isPresent(participant: Participant): boolean {
    return this.#conference.getParticipantById(participant.getId()) === participant
  }

  #send(report: Promise<void>): void {
    report.catch((error: unknown) => this.#logger.warn(`The session has not taken a report: ${error}`))
  }
}

/** `presence` is optional because early versions of the application send none. */
function callParticipantOf(source: BackendRole, participant: Participant, presence?: MemberPresence): CallParticipant {
  const user = participant.getIdentity()?.user
  const { colorId = 8, version = 'legacy', deviceId, photo } = presence ?? { photo: user?.avatar }
  return {
    source,
    id: userIdOf(participant),
    jid: participant.getId(),
    colorId,
    name: presence ? participant.getDisplayName() : (user?.name ?? 'Unknown'),
    photo,
    version,
    deviceId,
  }
}

const userIdOf = (participant: Participant) => participant.getIdentity()?.user?.id ?? '#__ANON_USER_ID__#'

import type { ConferenceParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { MediaStreamEvent } from '../backend/backend-event.ts'
import type { Conference } from '../conference/conference.ts'
import type { MediaType, Participant, Track } from '../library/conference-library.ts'
import { getLocalParticipantPresence, getParticipantPresence, type MemberPresence } from './presence.ts'

/** The participants of a conference and their tracks, by endpoint id. */
export class Participants {
  readonly #conference: Conference

  constructor(conference: Conference) {
    this.#conference = conference
  }

  getLocalUser(): ConferenceParticipant {
    if (!this.#conference.isJoined) throw new Error('Attempt to getLocalUser while not joined')
    const { jitsiConference } = this.#conference
    const id = this.#conference.id()
    return {
      id,
      name: jitsiConference.room?.getFromPresence('nick')?.value ?? '',
      isLocal: true,
      audio: isOn(jitsiConference.getLocalAudioTrack()),
      connectionStatus: jitsiConference.getConnectionState() ?? '',
      role: jitsiConference.getRole(),
      participantId: id,
      ...described(getLocalParticipantPresence(jitsiConference)),
    }
  }

  /** The local user comes first. */
  getCurrentParticipants(): ConferenceParticipant[] {
    if (!this.#conference.isJoined) return []
    const others = this.#conference.jitsiConference.getParticipants()
    return [this.getLocalUser(), ...others.map((participant) => this.#recordOf(participant))]
  }

  getTrackForUser(endpointId: string, type: MediaType): Track[] {
    return this.#conference.jitsiConference.getParticipantById(endpointId)?.getTracksByMediaType(type) ?? []
  }

  hasVideoTrack(endpointId: string): boolean {
    return this.getTrackForUser(endpointId, 'video').length > 0
  }

  getMediaStream(endpointId: string, type: MediaType): MediaStreamEvent {
    const { jitsiConference, logger } = this.#conference
    let track: Track | undefined
    if (endpointId === this.#conference.id()) {
      track = type === 'audio' ? jitsiConference.getLocalAudioTrack() : jitsiConference.getLocalVideoTrack()
    } else {
      const tracks = this.getTrackForUser(endpointId, type)
      if (tracks.length > 1) {
        const details = { trackCount: tracks.length, trackKind: type, avJid: endpointId }
        logger.warn('User has more tracks than thought possible', details)
      }
      track = tracks[0]
    }
    return { avJid: endpointId, stream: track?.getOriginalStream() ?? null, action: 'added', enabled: isOn(track) }
  }

  desktopTrackAdded(track: Track): void {
    if (!this.#conference.isJoined || track.isLocal() || !track.isVideoTrack()) return
    const jid = track.getParticipantId()
    this.#conference.logger.info('User added a desktop track', { jid })
    this.#conference.notifyMain((main) => main.setVideoTrackStatus(jid, true))
  }

  desktopTrackRemoved(track: Track): void {
    const { isJoined, logger } = this.#conference
    if (!isJoined) return
    if (track.isLocal() || !track.isVideoTrack()) {
      logger.info('Ignoring desktop track removal', { local: track.isLocal(), type: track.getType() })
      return
    }
    const jid = track.getParticipantId()
    logger.info('Desktop track was removed', { jid })
    this.#conference.notifyMain((main) => main.setVideoTrackStatus(jid, false))
  }

  kick(endpointId: string): void {
    if (!this.#conference.isJoined) throw new Error('Attempt to kick while not joined')
    this.#conference.logger.info('Kicking participant', { jid: endpointId })
    this.#conference.jitsiConference.kickParticipant(endpointId)
  }

  #recordOf(participant: Participant): ConferenceParticipant {
    const [audio, ...further] = participant.getTracksByMediaType('audio')
    if (further.length > 0) this.#conference.logger.warn('User has more than one audio track')
    return {
      id: participant.getJid(),
      name: participant.getDisplayName() ?? 'anonymous',
      isLocal: false,
      audio: isOn(audio),
      role: participant.getRole(),
      participantId: participant.getId(),
      ...described(getParticipantPresence(this.#conference.jitsiConference, participant)),
    }
  }
}

const isOn = (track?: Track | null) => track != null && !track.isMuted()

const described = ({ colorId = -1, photo = '', deviceId = 'unknown', version = 'unknown' }: MemberPresence = {}) => ({
  colorId,
  photo,
  deviceId,
  version,
})

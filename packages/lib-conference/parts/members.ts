import type { ConferenceParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { PartsRoom } from '../joined-conference.ts'
import type { LibraryConference, MediaType, Participant, Track } from '../library/conference-library.ts'
import { getLocalParticipantPresence, getParticipantPresence, type MemberPresence } from '../presence.ts'
import type { MediaStreamEvent } from './media-events.ts'

/** The participants of a conference and their tracks, by endpoint id. */
export class Members {
  readonly #room: PartsRoom

  constructor(room: PartsRoom) {
    this.#room = room
  }

  /** The local user comes first. */
  async getCurrentParticipants(): Promise<ConferenceParticipant[]> {
    const conference = this.#room.joined?.conference
    if (!conference) return []
    const others = conference.getParticipants().map((participant) => this.#recordOf(conference, participant))
    return [localRecordOf(conference), ...others]
  }

  async hasDesktopTrack(endpointId: string): Promise<boolean> {
    return this.#tracksOf(endpointId, 'video').length > 0
  }

  async isAudioOn(endpointId: string): Promise<boolean> {
    return this.getMediaStream(endpointId, 'audio').enabled ?? false
  }

  /** Returns the member's first video track whose stream is still active. */
  videoOf(endpointId: string): Track | undefined {
    return this.#tracksOf(endpointId, 'video').find((track) => track.getOriginalStream().active)
  }

  getMediaStream(endpointId: string, type: MediaType): MediaStreamEvent {
    const conference = this.#room.joined?.conference
    let track: Track | undefined
    if (endpointId === conference?.myUserId()) {
      track = type === 'audio' ? conference.getLocalAudioTrack() : conference.getLocalVideoTrack()
    } else {
      const tracks = this.#tracksOf(endpointId, type)
      if (tracks.length > 1) {
        const details = { trackCount: tracks.length, trackKind: type, avJid: endpointId }
        this.#room.logger.warn('User has more tracks than thought possible', details)
      }
      track = tracks[0]
    }
    return { avJid: endpointId, stream: track?.getOriginalStream() ?? null, action: 'added', enabled: isOn(track) }
  }

  async kick(endpointId: string): Promise<void> {
    this.#room.logger.info('Kicking participant', { jid: endpointId })
    this.#room.joined?.conference.kickParticipant(endpointId)
  }

  #tracksOf(endpointId: string, type: MediaType): Track[] {
    return this.#room.joined?.conference.getParticipantById(endpointId)?.getTracksByMediaType(type) ?? []
  }

  #recordOf(conference: LibraryConference, participant: Participant): ConferenceParticipant {
    const [audio, ...further] = participant.getTracksByMediaType('audio')
    if (further.length > 0) this.#room.logger.warn('User has more than one audio track')
    return {
      id: participant.getJid(),
      name: participant.getDisplayName() ?? 'anonymous',
      isLocal: false,
      audio: isOn(audio),
      role: participant.getRole(),
      participantId: participant.getId(),
      ...described(getParticipantPresence(conference, participant)),
    }
  }
}

function localRecordOf(conference: LibraryConference): ConferenceParticipant {
  const id = conference.myUserId()
  return {
    id,
    name: conference.room?.getFromPresence('nick')?.value ?? '',
    isLocal: true,
    audio: isOn(conference.getLocalAudioTrack()),
    connectionStatus: conference.getConnectionState() ?? '',
    authorId: conference.room?.ownAuthorId,
    role: conference.getRole(),
    participantId: id,
    ...described(getLocalParticipantPresence(conference)),
  }
}

const isOn = (track?: Track | null) => track != null && !track.isMuted()

const described = ({ colorId = -1, photo = '', deviceId = 'unknown', version = 'unknown' }: MemberPresence = {}) => ({
  colorId,
  photo,
  deviceId,
  version,
})

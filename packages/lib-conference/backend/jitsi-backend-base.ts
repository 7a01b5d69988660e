import {
  BackendRole,
  type ConferenceKind,
  type ConferenceParticipant,
} from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { LocalTrack, Track } from '../library/conference-library.ts'
import { BackendSession } from './backend-session.ts'

/** The operations that both conference backends serve to other processes. */
export abstract class JitsiBackendBase extends BackendSession {
  /** The microphone's current track. */
  protected audioTrack: LocalTrack | undefined

  async inConference(): Promise<boolean> {
    return this.isJoined
  }

  async getShard(): Promise<string> {
    return this.connection.getShard() ?? 'unknown'
  }

  async kick(participantId: string): Promise<void> {
    this.conference?.participants.kick(participantId)
  }

  async send(message: PeerMessage, user: SessionUser): Promise<void> {
    this.conference?.sendDataChannelMessage(user.jid, message)
  }

  async broadcast(message: PeerMessage): Promise<void> {
    this.conference?.sendDataChannelMessage('', message)
  }

  async isAudioOn(participantId: string): Promise<boolean> {
    return this.conference?.participants.getMediaStream(participantId, 'audio').enabled ?? false
  }

  async muteAudio(): Promise<void> {
    await this.#setMuted(true)
  }

  async unmuteAudio(): Promise<void> {
    await this.#setMuted(false)
  }

  async setUserName(name: string): Promise<void> {
    if (this.isJoined) this.conference?.jitsiConference.setDisplayName(name)
    else this.logger.warn('Cannot set user name. Not yet joined.')
  }

  async getCurrentParticipants(): Promise<ConferenceParticipant[]> {
    return this.conference?.participants.getCurrentParticipants() ?? []
  }

  async startTranscription(): Promise<void> {
    await this.conference?.transcription.setTranscriptionEnabled(true)
  }

  /** Requests that source at full size and all others at a lower resolution. */
  async selectTrack(sourceName: string): Promise<void> {
    const conference = this.conference?.jitsiConference
    if (!conference) {
      this.logger.warn('Cannot select a track without a conference', { sourceName })
      return
    }
    const videos = conference.getParticipants().flatMap((participant) => participant.getTracksByMediaType('video'))
    const constraints = {
      lastN: 25,
      onStageSources: [sourceName],
      selectedSources: videos.map((track) => track.getSourceName?.()),
      defaultConstraints: { maxHeight: this.role === BackendRole.AV ? 360 : -1, maxFrameRate: 30 },
      constraints: {},
    }
    this.logger.info(`Setting receiver constraints to ${JSON.stringify(constraints)}`)
    try {
      conference.setReceiverConstraints(constraints)
    } catch (error) {
      this.logger.info(`Failed to set receiver constraints: ${error}`)
    }
  }

  async selectTrackForUser(participantId: string): Promise<void> {
    const sourceName = this.getVideoTrackForUser(participantId)?.getSourceName?.()
    if (sourceName) await this.selectTrack(sourceName)
    else this.logger.info('The participant has no video track or source name', { participantId })
  }

  async subscribeToLocalStats(_kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean> {
    return this.#subscribe(true, channel, webContentsId)
  }

  async subscribeToRemoteStats(_kind: ConferenceKind, channel: string, webContentsId: number): Promise<boolean> {
    return this.#subscribe(false, channel, webContentsId)
  }

  async unsubscribeFromStats(_kind: ConferenceKind, channel: string, webContentsId: number): Promise<void> {
    this.statistics.unsubscribe(channel, webContentsId)
  }

  /** Returns the user's first video track whose stream is still active. */
  protected getVideoTrackForUser(participantId: string): Track | undefined {
    const tracks = this.conference?.participants.getTrackForUser(participantId, 'video')
    return tracks?.find((track) => track.getOriginalStream().active)
  }

  /** Recorders and transcribers are hidden. */
  protected isParticipantHidden(id: string): boolean {
    return this.conference?.jitsiConference.getParticipantById(id)?.isHidden() ?? false
  }

  #subscribe(isLocal: boolean, channel: string, webContentsId: number): boolean {
    if (!this.conference) return false
    this.statistics.subscribe(this.conference.jitsiConference, isLocal, channel, webContentsId)
    return true
  }

  async #setMuted(isMuted: boolean): Promise<void> {
    const [verb, title] = isMuted ? ['mute', 'Mute'] : ['unmute', 'Unmute']
    const track = this.audioTrack
    const start = performance.now()
    this.logger.info(`[OV-AUDIO] ${title} request received.`, { trackId: track?.getId(), isMuted: track?.isMuted() })
    if (!track) {
      // The session window offers its buttons before the microphone has opened, so the request applies to that one.
      this.muteLocalUserOnJoin = isMuted
      this.logger.warn(`Unable to ${verb} track. Audio track not available.`)
      return
    }
    await (isMuted ? track.mute() : track.unmute())
    this.logger.info(`[OV-AUDIO] ${title} completed.`, {
      durationMs: performance.now() - start,
      isMuted: track.isMuted(),
      [`trackChangedDuring${title}`]: this.audioTrack !== track,
      newTrackId: this.audioTrack?.getId(),
    })
  }
}

import type { MediaStreamEvent, TrackMuteEvent } from '@orvelle/lib-conference/backend/backend-event.ts'
import type { BackendHost } from '@orvelle/lib-conference/backend/backend-host.ts'
import { JitsiBackendBase } from '@orvelle/lib-conference/backend/jitsi-backend-base.ts'
import type { Conference } from '@orvelle/lib-conference/conference/conference.ts'
import type { LocalTrack, MediaType, Track } from '@orvelle/lib-conference/library/conference-library.ts'
import type { JitsiAVBackend as Contract } from '@orvelle/lib-ipc/contracts/jitsi-av-backend.ts'
import { mainClient } from '@orvelle/lib-ipc/contracts/main.ts'
import { BackendRole, type ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { loadFeatureFlags } from '@orvelle/lib-ipc/preferences/feature-flags.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { connectOptions } from './connect-options.ts'

/** The audio/video conference: speech, cameras and most messages between members. */
export class JitsiAVBackend extends JitsiBackendBase implements Hosted<Contract> {
  /** The last level that was emitted for each participant. */
  readonly #audioLevels = new Map<string, number>()
  /** Camera toggles that arrived before the join; undefined once the conference is joined. */
  #pendingToggles: boolean[] | undefined = []

  constructor(host: BackendHost) {
    super(BackendRole.AV, host)
    this.mainWebContentsProxy = mainClient()
    this.on('conference-setup-complete', () => this.#postConferenceSetup(this.conference!))
  }

  async open(roomId: string, params: ConferenceOpenParams, muteMicOnJoin = false): Promise<void> {
    const { stay } = this
    this.#pendingToggles ??= []
    this.installTracer()
    this.logger.info('Opening AV backend.')
    const options = { muteMicOnJoin, connect: connectOptions(params) }
    await this.openJitsi(stay, `av-${roomId}`, ['audio'], params, options, true)
  }

  override async send(message: PeerMessage, user: SessionUser): Promise<void> {
    this.conference?.sendDataChannelMessage(user.avJid, message)
  }

  async toggleLocalVideo(isEnabled: boolean): Promise<void> {
    if (this.#pendingToggles) {
      this.logger.info('Video toggled before joining session. Queueing operation.')
      this.#pendingToggles.push(isEnabled)
    } else await this.conference?.devices.camera.toggleLocalVideo(isEnabled)
  }

  getMediaStream(participantId: string, type: MediaType): MediaStreamEvent {
    const none: MediaStreamEvent = { avJid: participantId, stream: null, action: 'added', enabled: false }
    return this.conference?.participants.getMediaStream(participantId, type) ?? none
  }

  getActiveMicrophoneDeviceId(): string | undefined {
    return this.conference?.devices.getActiveMicrophoneDeviceId()
  }

  getActiveCameraDeviceId(): string | undefined {
    return this.conference?.devices.getActiveCameraDeviceId()
  }

  changeSpeakers(deviceId: string): void {
    this.conference?.devices.useSpeakers(deviceId)
  }

  async changeMicrophone(deviceId: string): Promise<void> {
    await this.conference?.devices.useMicrophone(deviceId)
  }

  async changeCamera(deviceId: string): Promise<void> {
    await this.conference?.devices.camera.queueCameraRequest(deviceId, this.#isCameraOff)
  }

  async setUseBackgroundBlurring(isOn: boolean): Promise<void> {
    if (this.conference) await this.conference.devices.camera.setBackgroundBlurPreference(isOn, this.#isCameraOff)
    else console.warn('Attempted to change background blurring but no conference exists.')
  }

  async isTranscriptionEnabled(): Promise<boolean> {
    return this.conference?.transcription.isTranscriptionEnabled() ?? false
  }

  async enableTranscription(): Promise<void> {
    await this.#setTranscriptionEnabled(true)
  }

  async disableTranscription(): Promise<void> {
    await this.#setTranscriptionEnabled(false)
  }

  /** For the inspector: closes the bridge channel as a network failure would. */
  async breakJvbDataChannel(): Promise<void> {
    this.conference?.jitsiConference.rtc?._channel?._channel?.close()
  }

  protected override async isP2pEnabled(): Promise<boolean> {
    return (await super.isP2pEnabled()) && !loadFeatureFlags().disable_p2p
  }

  protected override onConferenceUniqueIdSet(meetingId: string, params: ConferenceOpenParams): void {
    super.onConferenceUniqueIdSet(meetingId, params)
    this.#notifySession((session) => session.setJitsiMeetingUniqueId(meetingId))
  }

  protected override onTrackAdded(track: Track): void {
    if (!track.isLocal() && !this.isJoined) {
      this.logger.warn('Remote track was added before we joined the session.')
      return
    }
    const details = this.#describe(track)
    this.logger.info('Adding track', details)
    if (details.isHidden) {
      this.logger.info('Ignored track from a hidden participant (recorder or transcriber)')
    } else if (track.getType() === 'video') {
      const sourceName = track.getSourceName?.()
      if (!track.isLocal() && sourceName) void this.selectTrack(sourceName)
      this.emit('video-mute-changed', this.#muteEventOf(track))
    } else if (track.isLocal()) {
      this.#onMicrophoneAdded(track as LocalTrack)
    } else {
      const { avJid, enabled, stream } = this.#muteEventOf(track)
      this.emit('audio-stream', { avJid, stream, action: 'added', enabled })
    }
  }

  protected override onTrackRemoved(track: Track): void {
    const details = this.#describe(track)
    this.logger.info('Track removed', details)
    if (details.isHidden) {
      this.logger.info('Ignored track removed event coming from a hidden participant (recorder or transcriber)')
      return
    }
    const removed = { avJid: track.getParticipantId(), local: track.isLocal(), action: 'removed' } as const
    const stream = streamOf(track)
    if (track.getType() === 'audio') this.emit('audio-stream', { ...removed, stream })
    else {
      // The library doesn't stop a replaced camera.
      if (track.isLocal()) for (const source of stream?.getTracks() ?? []) source.stop()
      this.emit('video-stream', { ...removed, stream: null })
    }
    if (this.conference) this.#notifySession((session) => session.updateUsersOfFrontend())
  }

  /** A camera that is off stays off when it is reopened. */
  get #isCameraOff(): boolean {
    return this.conference?.jitsiConference.getLocalVideoTrack()?.isMuted() ?? true
  }

  #postConferenceSetup(conference: Conference): void {
    conference.registerMuteChangeListener((track) => this.#onMuteChanged(conference, track))
    conference.registerAudioLevelChangeListener((avJid, level) => this.#onAudioLevel(avJid, level))
    conference.on('speakers-changed', (deviceId) => this.emit('speakers-changed', deviceId))
    conference.on('camera-changed', (deviceId) => this.emit('camera-changed', deviceId))
    conference.on('microphone-changed', (deviceId) => this.emit('microphone-changed', deviceId))
    conference.on('transcription-status-changed', (isOn) => this.emit('transcription-status-changed', isOn))
    conference.on('dominant-speaker-changed', (endpointId) => {
      void this.selectTrackForUser(endpointId)
      this.emit('dominant-speaker-changed', endpointId)
    })
    this.emit('transcription-status-changed', conference.transcription.isTranscriptionEnabled())
    conference.devices.emitInitialAVChoices()

    const avJid = conference.id()
    this.logger.info('Received AV jid after joining session', { avJid })
    this.#notifySession((session) => session.setJitsiId(avJid, false))
    this.#notifySession((session) => session.updateUsersOfFrontend())

    const toggles = this.#pendingToggles ?? []
    this.#pendingToggles = undefined
    void this.#applyToggles(toggles)
  }

  async #applyToggles(toggles: boolean[]): Promise<void> {
    for (const isEnabled of toggles) await this.toggleLocalVideo(isEnabled)
  }

  #onMicrophoneAdded(track: LocalTrack): void {
    this.audioTrack = track
    if (!this.muteLocalUserOnJoin) {
      this.#notifySession((session) => session.updateUsersOfFrontend())
      return
    }
    this.muteLocalUserOnJoin = false // Only the first microphone of a session.
    this.logger.info('Mute local audio track on join')
    track.mute().then(
      () => this.logger.info('Mute local audio track on join - completed'),
      (error: unknown) => this.logger.error('Failed to mute on join', { [errorTrackingKey]: error }),
    )
  }

  #onMuteChanged(conference: Conference, track: Track): void {
    this.logger.info('Mute state changed', { ...this.#describe(track), isMuted: track.isMuted() })
    const event = this.#muteEventOf(track)
    if (track.getType() === 'audio') this.emit('audio-mute-changed', event)
    else if (track.isLocal() || conference.participants.getTrackForUser(event.avJid, 'video').includes(track)) {
      this.emit('video-mute-changed', event)
    }
  }

  #onAudioLevel(avJid: string, level: number): void {
    const audioLevel = Math.round(level * 10) / 10
    if (audioLevel === (this.#audioLevels.get(avJid) ?? 0)) return
    this.#audioLevels.set(avJid, audioLevel)
    this.emit('audio-volume-changed', { avJid, audioLevel })
  }

  #muteEventOf(track: Track): TrackMuteEvent {
    const avJid = track.getParticipantId()
    const userId = this.conference?.jitsiConference.getParticipantById(avJid)?.getIdentity()?.user?.id
    return { userId, avJid, enabled: !track.isMuted(), stream: streamOf(track) }
  }

  #describe(track: Track) {
    const participantId = track.getParticipantId()
    return {
      type: track.getType(),
      trackId: track.getId(),
      streamId: streamOf(track)?.id,
      participantId,
      isLocal: track.isLocal(),
      isHidden: this.isParticipantHidden(participantId),
    }
  }

  async #setTranscriptionEnabled(isEnabled: boolean): Promise<void> {
    if (!this.conference) throw new Error('conference is not defined')
    await this.conference.transcription.setTranscriptionEnabled(isEnabled)
  }

  /** Calls the session without waiting for the reply. */
  #notifySession(tell: (session: NonNullable<typeof this.sessionAPI>) => Promise<unknown>): void {
    tell(this.sessionAPI!).catch((error: unknown) => {
      this.logger.warn('The session has not taken a report of the AV backend', { [errorTrackingKey]: error })
    })
  }
}

/** Returns null for a muted camera. */
const streamOf = (track: Track): MediaStream | null => track.getOriginalStream() ?? null

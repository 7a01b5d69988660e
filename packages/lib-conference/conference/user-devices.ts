import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { getPreferredDevices } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { selectDevice } from '@orvelle/lib-ipc/preferences/select-device.ts'
import type { LocalTrack, MediaType } from '../library/conference-library.ts'
import { LocalAudioManager } from '../microphone/local-audio-manager.ts'
import { Camera } from './camera.ts'
import type { ConferenceSetup } from './conference-setup.ts'
import type { Conference } from './conference.ts'
import type { Device } from './device-changes.ts'
import { DeviceFallback } from './device-fallback.ts'
import { enumerateConferenceDevices } from './enumerate-conference-devices.ts'
import type { NoiseSuppression } from './media-effects.ts'

/** The user's microphone, camera and speakers in a conference. */
export class UserDevices {
  readonly camera: Camera
  readonly fallback: DeviceFallback
  speakerDeviceId: string | undefined
  readonly #conference: Conference
  readonly #localMicManager: LocalAudioManager
  readonly #noiseSuppression: NoiseSuppression | undefined
  /** The track that has the noise suppression. It stays in use when a switch fails. */
  #suppressedTrack: LocalTrack | undefined

  constructor(
    conference: Conference,
    {
      effects,
      useNoiseReduction,
      useBackgroundBlurring,
    }: Pick<ConferenceSetup, 'effects' | 'useNoiseReduction' | 'useBackgroundBlurring'>,
  ) {
    const { library, jitsiConference, logger } = conference
    this.#conference = conference
    this.#noiseSuppression = useNoiseReduction ? effects?.createNoiseSuppression() : undefined
    this.camera = new Camera(conference, effects, useBackgroundBlurring)
    this.fallback = new DeviceFallback(conference, this)
    this.#localMicManager = new LocalAudioManager(library, jitsiConference)
    this.#localMicManager.on('track-error', () => this.fallback.onLocalMicErrored())
    this.#localMicManager.on('max-retries-reached', () => {
      logger.error('Local mic broken. Could not get data from input after 10 tries.', { [errorTrackingKey]: true })
    })
  }

  /** The id and label of the microphone in use. */
  get microphone(): Pick<Device, 'deviceId' | 'label'> | undefined {
    return this.#localMicManager.microphone
  }

  getActiveMicrophoneDeviceId(): string | undefined {
    return this.#localMicManager.micDeviceId
  }

  getActiveCameraDeviceId(): string | undefined {
    return this.camera.deviceId
  }

  /** Uses the preferred devices, or others if those are missing. */
  async start(): Promise<void> {
    const devices = await enumerateConferenceDevices(this.#conference.library)
    const preferred = getPreferredDevices()
    this.speakerDeviceId = preferred.speakerDeviceId
    await this.useMicrophone(selectDevice('audioinput', devices, preferred.micDeviceId)?.deviceId)
    const hasMicrophone = devices.some(({ kind }) => kind === 'audioinput')
    // The manager emits no event if the first microphone fails.
    if (!this.microphone && hasMicrophone) void this.fallback.replaceMicrophone('local mic error')
  }

  async useMicrophone(deviceId?: string): Promise<void> {
    await this.#localMicManager.useMicrophoneQueued(deviceId)
    if (!this.#conference.isJoined) return
    this.#conference.emit('microphone-changed', deviceId)
    const track = this.#conference.jitsiConference.getLocalAudioTrack()
    if (!this.#noiseSuppression || !track || track === this.#suppressedTrack) return
    this.#suppressedTrack = track
    const { logger } = this.#conference
    const details = { trackId: track.getId(), trackMuted: track.isMuted() }
    logger.info('[OV-AUDIO] Applying noise suppression AFTER replaceTrack', details)
    try {
      await track.setEffect(this.#noiseSuppression)
      logger.info('[OV-AUDIO] Noise suppression applied successfully', details)
    } catch (error) {
      if (this.#suppressedTrack === track) this.#suppressedTrack = undefined
      logger.error('[OV-AUDIO] Failed to apply noise suppression', { [errorTrackingKey]: error })
    }
  }

  /** Only stores and emits the choice; the session window does the playback. */
  useSpeakers(deviceId: string): void {
    if (deviceId === this.speakerDeviceId) return
    this.speakerDeviceId = deviceId
    this.#conference.logger.info('Speaker output changed', { deviceId })
    this.#conference.emit('speakers-changed', deviceId)
  }

  handleSpeakersRemoved(devices: Device[]): void {
    const speakers = devices.filter(({ kind }) => kind === 'audiooutput')
    const next = speakers.find(({ label }) => label.includes('Built')) ?? speakers[0]
    if (next) this.useSpeakers(next.deviceId)
  }

  emitInitialAVChoices(): void {
    const cameraId = this.getActiveCameraDeviceId()
    this.#conference.emit('speakers-changed', this.speakerDeviceId)
    if (cameraId !== undefined) this.#conference.emit('camera-changed', cameraId)
    this.#conference.emit('microphone-changed', this.getActiveMicrophoneDeviceId())
  }

  /** Unlike after `release`, a device can be opened again. */
  async turnOff(type: MediaType): Promise<void> {
    await (type === 'audio' ? this.#localMicManager.removeMicrophone() : this.camera.turnOff())
  }

  /** Turns microphone and camera off permanently. */
  async release(): Promise<void> {
    this.fallback.stop()
    await Promise.all([this.#localMicManager.release(), this.camera.turnOff()])
    await this.#noiseSuppression?.destroy()
  }
}

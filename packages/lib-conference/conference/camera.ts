import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { reportError } from '@orvelle/lib-ipc/logging/report-error.ts'
import { getPreferredDevices } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { selectDevice } from '@orvelle/lib-ipc/preferences/select-device.ts'
import type { LocalTrack, TrackEffect } from '../library/conference-library.ts'
import type { Conference } from './conference.ts'
import { enumerateConferenceDevices } from './enumerate-conference-devices.ts'
import type { MediaEffects } from './media-effects.ts'

const video = {
  width: { ideal: 1280, max: 1280, min: 320 },
  height: { ideal: 720, max: 720, min: 180 },
  frameRate: { ideal: 30, max: 30, min: 15 },
}

/** The user's camera in a conference. It has no track until the user turns it on. */
export class Camera {
  readonly #conference: Conference
  readonly #effects: MediaEffects | undefined
  readonly #cameraRequestQueue = new SerialTaskQueue()
  #useBackgroundBlurring: boolean
  #blur: TrackEffect | undefined
  #videoTrack: LocalTrack | undefined

  constructor(conference: Conference, effects: MediaEffects | undefined, useBackgroundBlurring: boolean) {
    this.#conference = conference
    this.#effects = effects
    this.#useBackgroundBlurring = useBackgroundBlurring
  }

  get deviceId(): string | undefined {
    return this.#videoTrack?.getDeviceId()
  }

  queueCameraRequest(deviceId?: string, muteOnAdd = true): Promise<void> {
    return this.#cameraRequestQueue.add(() => this.#useCamera(deviceId, muteOnAdd))
  }

  /** The first call turns the camera on, regardless of `isEnabled`. */
  async toggleLocalVideo(isEnabled: boolean): Promise<void> {
    if (!this.#videoTrack) return this.#addInitialVideo()
    this.#conference.logger.info('Toggling local video', { enabled: isEnabled })
    await (isEnabled ? this.#videoTrack.unmute() : this.#videoTrack.mute())
  }

  /** Reopens a running camera with or without blur. */
  async setBackgroundBlurPreference(isEnabled: boolean, muteOnAdd: boolean): Promise<void> {
    this.#useBackgroundBlurring = isEnabled
    if (this.#videoTrack) await this.queueCameraRequest(this.deviceId, muteOnAdd)
  }

  async turnOff(): Promise<void> {
    const track = this.#videoTrack
    this.#videoTrack = undefined
    await track?.dispose()
  }

  async #addInitialVideo(): Promise<void> {
    const devices = await enumerateConferenceDevices(this.#conference.library)
    const device = selectDevice('videoinput', devices, getPreferredDevices().cameraDeviceId)
    await this.queueCameraRequest(device?.deviceId, false)
  }

  async #useCamera(cameraDeviceId: string | undefined, muteOnAdd: boolean): Promise<void> {
    const { library, logger } = this.#conference
    if (!this.#conference.isJoined) return
    logger.info('Adding local video track (camera)')
    let tracks: LocalTrack[] = []
    try {
      tracks = await library.createLocalTracks({ devices: ['video'], cameraDeviceId, constraints: { video } })
      const [track] = tracks
      if (!track || tracks.length > 1) throw new Error('AV: More than one local video track?!?')
      await this.#replaceBy(track, muteOnAdd)
    } catch (error) {
      for (const track of tracks) void track.dispose().catch((error: unknown) => logger.warn(`${error}`))
      if (!this.#conference.isJoined) return
      const text = `ACCESSING_CAMERA_FAILED Error attempting to use camera: ${error}`
      logger.error(text, { [errorTrackingKey]: error })
      reportError(text, error)
    }
  }

  async #replaceBy(track: LocalTrack, muteOnAdd: boolean): Promise<void> {
    const { jitsiConference, logger } = this.#conference
    const former = this.#videoTrack
    this.#blur?.stopEffect()
    if (this.#useBackgroundBlurring) this.#blur ??= this.#createBlur()
    if (this.#blur && this.#useBackgroundBlurring) await track.setEffect(this.#blur)
    if (muteOnAdd) await track.mute()
    this.#conference.assertJoined()
    await (former ? jitsiConference.replaceTrack(former, track) : jitsiConference.addTrack(track))
    this.#conference.assertJoined()
    this.#videoTrack = track
    logger.info('Succesfully added new video track (camera)')
    const deviceId = track.getDeviceId()
    if (deviceId !== former?.getDeviceId()) this.#conference.emit('camera-changed', deviceId)
  }

  /** Created only on demand, because the blur uses a lot of CPU. */
  #createBlur(): TrackEffect | undefined {
    try {
      return this.#effects?.createBackgroundBlur()
    } catch (error) {
      this.#conference.logger.error('Failed to create background blur effect', { [errorTrackingKey]: error })
      return undefined
    }
  }
}

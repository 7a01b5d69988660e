import { retryUntil } from '@orvelle/lib-ipc/helpers/retry.ts'
import { errorTrackingKey } from '@orvelle/lib-ipc/logging/log-record.ts'
import { getPreferredDevices } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { chooseDefaultDevice } from '@orvelle/lib-ipc/preferences/select-device.ts'
import type { MediaType } from '../library/conference-library.ts'
import type { Conference } from './conference.ts'
import { type Device, hasDeviceListChangedMeaningfully, assessDeviceChange } from './device-changes.ts'
import { enumerateConferenceDevices } from './enumerate-conference-devices.ts'
import type { UserDevices } from './user-devices.ts'

const deviceChangeDebounceMs = 300
const trackErrorDebounceMs = 300
const switchCooldownMs = 500

/** Switches to another microphone, camera or speaker when the one in use is removed or fails. */
export class DeviceFallback {
  readonly #conference: Conference
  readonly #devices: UserDevices
  readonly #switching = new Set<MediaType>()
  #lastDeviceList: Device[] | undefined
  #deviceChangeTimeout: NodeJS.Timeout | undefined
  #trackErrorTimeout: NodeJS.Timeout | undefined

  constructor(conference: Conference, devices: UserDevices) {
    this.#conference = conference
    this.#devices = devices
  }

  /** Debounced, because device changes come in bursts. */
  onDeviceListChanged(devices: Device[]): void {
    const { logger } = this.#conference
    logger.info('[OV-AUDIO] Device list changed - RAW EVENT', {
      audioInputCount: devices.filter(({ kind }) => kind === 'audioinput').length,
      audioOutputCount: devices.filter(({ kind }) => kind === 'audiooutput').length,
      videoInputCount: devices.filter(({ kind }) => kind === 'videoinput').length,
      currentMicId: this.#devices.microphone?.deviceId,
    })
    clearTimeout(this.#deviceChangeTimeout)
    this.#deviceChangeTimeout = setTimeout(() => {
      if (!hasDeviceListChangedMeaningfully(this.#lastDeviceList, devices)) {
        logger.info('[OV-AUDIO] Device list changed - NO MEANINGFUL CHANGE (skipping)')
        return
      }
      logger.info('[OV-AUDIO] Device list changed - PROCESSING (stabilized)')
      this.#lastDeviceList = devices
      this.#processDeviceListChange(devices)
    }, deviceChangeDebounceMs)
  }

  onLocalMicErrored(): void {
    this.#conference.logger.info('[OV-AUDIO] Local mic error detected - RAW EVENT')
    clearTimeout(this.#trackErrorTimeout)
    this.#trackErrorTimeout = setTimeout(() => void this.replaceMicrophone('local mic error'), trackErrorDebounceMs)
  }

  async replaceMicrophone(reason: string): Promise<void> {
    const devices = await enumerateConferenceDevices(this.#conference.library)
    await this.#fallbackToDefaultDevice('audio', reason, devices)
  }

  /** Call when the conference is left. */
  stop(): void {
    clearTimeout(this.#deviceChangeTimeout)
    clearTimeout(this.#trackErrorTimeout)
  }

  /** A dock often removes microphone and camera together, so both are replaced in parallel. */
  #processDeviceListChange(devices: Device[]): void {
    const { microphone } = this.#devices
    const preferredMicrophoneId = getPreferredDevices().micDeviceId
    const change = assessDeviceChange(devices, {
      microphone,
      preferredMicrophoneId,
      cameraId: this.#conference.jitsiConference.getLocalVideoTrack()?.getDeviceId(),
      speakerId: this.#devices.speakerDeviceId,
    })
    this.#conference.logger.info('[OV-AUDIO] Processing device list change', { current: microphone, ...change })
    if (change.isCameraGone) void this.#fallbackToDefaultDevice('video', 'camera disconnected', devices)
    if (change.microphone === 'preferred mic is back') void this.#devices.useMicrophone(preferredMicrophoneId)
    else if (change.microphone !== 'keep') void this.#fallbackToDefaultDevice('audio', change.microphone, devices)
    if (change.areSpeakersGone) this.#devices.handleSpeakersRemoved(devices)
  }

  /** Runs one switch at a time per type; requests during or just after a switch are dropped. */
  async #fallbackToDefaultDevice(trackType: MediaType, reason: string, devices: Device[]): Promise<void> {
    const { logger } = this.#conference
    if (this.#switching.has(trackType)) {
      logger.warn('Ignoring fallback request - switch already in progress', { reason, trackType })
      return
    }
    this.#switching.add(trackType)
    const start = performance.now()
    logger.warn('The current media track was removed or failed. Falling back to default.', { reason, trackType })
    try {
      const device = await this.#findDefaultDevice(`${trackType}input`, devices)
      if (!device) {
        await this.#devices.turnOff(trackType)
        logger.error('Could not find a default device to fall back to.', { trackType, [errorTrackingKey]: true })
        return
      }
      await (trackType === 'audio'
        ? this.#devices.useMicrophone(device.deviceId)
        : this.#devices.camera.queueCameraRequest(device.deviceId))
      const durationMs = performance.now() - start
      logger.info('Fallback device switch completed', { reason, trackType, durationMs })
    } catch (error) {
      logger.error('Failed to fall back to another device', { trackType, [errorTrackingKey]: error })
    } finally {
      setTimeout(() => this.#switching.delete(trackType), switchCooldownMs)
    }
  }

  async #findDefaultDevice(kind: MediaDeviceKind, devices: Device[]): Promise<Device | null> {
    let candidates = devices.filter((device) => device.kind === kind)
    if (candidates.length === 0) {
      this.#conference.logger.warn('No devices retrieved from Jitsi. Requesting devices from the browser.')
      candidates = (await getBrowserDevicesWithRetry(kind)).filter((device) => device.kind === kind)
    }
    return chooseDefaultDevice(kind, candidates)
  }
}

async function getBrowserDevicesWithRetry(kind: MediaDeviceKind): Promise<Device[]> {
  console.info('Getting devices from browser with retry.')
  try {
    const enumerate = () => navigator.mediaDevices.enumerateDevices()
    const devices = await retryUntil(enumerate, (list) => list.some((device) => device.kind === kind), 2000, 5)
    console.log(`Succesfully retrieved devices of kind ${kind} from browser.`)
    return devices
  } catch {
    console.error(`Unsuccessful retreiving ${kind} from browser.`)
    return []
  }
}

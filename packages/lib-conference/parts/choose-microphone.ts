import { getPreferredDevices } from '@orvelle/lib-ipc/preferences/preferred-devices.ts'
import { selectDevice } from '@orvelle/lib-ipc/preferences/select-device.ts'
import { createFallback } from '../devices/device-fallback.ts'
import { type Device, followDevices, listDevices } from '../devices/follow-devices.ts'
import type { JoinedConference, PartsRoom } from '../joined-conference.ts'
import type { ConferenceLibrary } from '../library/conference-library.ts'
import { listen } from '../library/listen.ts'
import type { Microphone } from './microphone.ts'

/** Errors come in bursts, too. */
const errorDebounceMs = 300

/** Opens the preferred microphone when a conference is joined, and another one when that is gone or broken. */
export function chooseMicrophone(
  room: PartsRoom,
  library: Pick<ConferenceLibrary, 'mediaDevices'>,
  microphone: Pick<Microphone, 'events' | 'device' | 'changeMicrophone' | 'turnOff'>,
): void {
  room.onJoined(async ({ scope, conference }: JoinedConference) => {
    const { logger } = room
    const fallBack = createFallback(scope, logger, {
      kind: 'audioinput',
      current: () => microphone.device?.deviceId,
      use: (deviceId) => microphone.changeMicrophone(deviceId),
      turnOff: () => microphone.turnOff(),
    })
    const replace = async (reason: string) => fallBack(reason, await listDevices(library))

    let cancel: (() => void) | undefined
    scope.on(microphone.events, 'track-error', () => {
      cancel?.()
      cancel = scope.after(errorDebounceMs, () => void replace('local mic error'))
    })
    listen(scope, conference, 'conference.no_audio_input', () => void replace('no audio input'))
    listen(scope, conference, 'conference.audio_input_state_changed', (hasAudioInput) => {
      if (!hasAudioInput) void replace('audio input changed')
    })

    const devices = await listDevices(library)
    await microphone.changeMicrophone(selectDevice('audioinput', devices, getPreferredDevices().micDeviceId)?.deviceId)
    // The microphone emits no error if the first one fails.
    if (!microphone.device && devices.some(({ kind }) => kind === 'audioinput')) void replace('local mic error')

    followDevices(scope, library, 'audioinput', (microphones) => {
      const preferredId = getPreferredDevices().micDeviceId
      const assessment = assessMicrophone(microphones, microphone.device, preferredId)
      logger.info('[OV-AUDIO] Processing device list change', { current: microphone.device, assessment })
      if (assessment === 'preferred mic is back') void microphone.changeMicrophone(preferredId)
      else if (assessment !== 'keep') void fallBack(assessment, microphones)
    })
  })
}

/** Decides whether the microphone in use must be replaced, given a new list of microphones. */
export function assessMicrophone(
  microphones: Device[],
  current?: Pick<Device, 'deviceId' | 'label'>,
  preferredId?: string,
): 'keep' | 'preferred mic is back' | 'default mic changed' | 'mic disconnected' | 'mic connected' {
  const find = (id?: string) => microphones.find(({ deviceId }) => deviceId === id)
  if (current?.deviceId !== preferredId && find(preferredId)) return 'preferred mic is back'
  // If the only microphone was lost, take the next one that appears.
  if (!current) return microphones.length > 0 ? 'mic connected' : 'keep'
  const present = find(current.deviceId)
  if (!present) return 'mic disconnected'
  return present.deviceId === 'default' && present.label !== current.label ? 'default mic changed' : 'keep'
}

export type Device = Pick<MediaDeviceInfo, 'kind' | 'deviceId' | 'label'>

interface DevicesInUse {
  microphone?: Pick<Device, 'deviceId' | 'label'>
  /** The user's choice, whether or not that microphone is present. */
  preferredMicrophoneId?: string
  cameraId?: string
  speakerId?: string
}

interface DeviceChange {
  microphone: 'keep' | 'preferred mic is back' | 'default mic changed' | 'mic disconnected'
  isCameraGone: boolean
  areSpeakersGone: boolean
}

/** Compares only microphones. The id "default" can refer to another device later, so its label counts too. */
export function hasDeviceListChangedMeaningfully(previous: Device[] | undefined, next: Device[]): boolean {
  const microphonesOf = (devices: Device[]) =>
    devices
      .filter(({ kind }) => kind === 'audioinput')
      .map(({ deviceId, label }) => (deviceId === 'default' ? `default ${label}` : deviceId))
      .sort()
      .join()
  return !previous || microphonesOf(previous) !== microphonesOf(next)
}

/** Decides which of the devices in use must be replaced, given a new device list. */
export function assessDeviceChange(devices: Device[], inUse: DevicesInUse): DeviceChange {
  const find = (kind: MediaDeviceKind, id?: string) =>
    devices.find((device) => device.kind === kind && device.deviceId === id)
  return {
    microphone: assessMicrophone(
      devices.filter(({ kind }) => kind === 'audioinput'),
      inUse,
    ),
    isCameraGone: inUse.cameraId !== undefined && !find('videoinput', inUse.cameraId),
    areSpeakersGone: !find('audiooutput', inUse.speakerId),
  }
}

function assessMicrophone(
  microphones: Device[],
  { microphone, preferredMicrophoneId }: DevicesInUse,
): DeviceChange['microphone'] {
  const find = (id?: string) => microphones.find(({ deviceId }) => deviceId === id)
  if (microphone?.deviceId !== preferredMicrophoneId && find(preferredMicrophoneId)) return 'preferred mic is back'
  // If the only microphone was lost, take the next one that appears.
  if (!microphone) return microphones.length > 0 ? 'mic disconnected' : 'keep'
  const present = find(microphone.deviceId)
  if (!present) return 'mic disconnected'
  return present.deviceId === 'default' && present.label !== microphone.label ? 'default mic changed' : 'keep'
}

import { rootLogger } from '../logging/logger.ts'

const logger = rootLogger.namespace('persisted-preferences')

type Device = Pick<MediaDeviceInfo, 'deviceId' | 'kind' | 'label'>

/** Returns the preferred device of the kind if it is present, otherwise the default one, or null if there is none. */
export function selectDevice<Some extends Device>(
  kind: MediaDeviceKind,
  devices: readonly Some[],
  preferredId?: string,
): Some | null {
  const candidates = devices.filter((device) => device.kind === kind)
  const standard = chooseDefaultDevice(kind, candidates)
  return candidates.find(({ deviceId }) => deviceId === preferredId) ?? standard
}

/** Returns the system's default device, or else the first. A phone is used as the camera only if there is no other. */
export function chooseDefaultDevice<Some extends Device>(kind: MediaDeviceKind, devices: readonly Some[]): Some | null {
  const device = devices.find(({ deviceId }) => deviceId === 'default') ?? devices[0]
  if (kind === 'videoinput' && device?.label.toLowerCase().includes(' phone ') && devices[1]) {
    logger.info('Skipping continuity camera and defaulting to second camera.')
    return devices[1]
  }
  return device ?? null
}

import { rootLogger } from '../logging/logger.ts'

const logger = rootLogger.namespace('persisted-preferences')

type Device = Pick<MediaDeviceInfo, 'deviceId' | 'kind' | 'label'>

/** The preferred device of the kind if it is there, otherwise the default one, or null without any. */
export function selectDevice<Some extends Device>(
  kind: MediaDeviceKind,
  devices: readonly Some[],
  preferredId?: string,
): Some | null {
  const candidates = devices.filter((device) => device.kind === kind)
  const standard = chooseDefaultDevice(kind, candidates)
  return candidates.find(({ deviceId }) => deviceId === preferredId) ?? standard
}

/** The system's default among devices of one kind, or the first; a phone isn't taken for a camera if there is another. */
export function chooseDefaultDevice<Some extends Device>(kind: MediaDeviceKind, devices: readonly Some[]): Some | null {
  const device = devices.find(({ deviceId }) => deviceId === 'default') ?? devices[0]
  if (kind === 'videoinput' && device?.label.toLowerCase().includes(' phone ') && devices[1]) {
    logger.info('Skipping continuity camera and defaulting to second camera.')
    return devices[1]
  }
  return device ?? null
}

import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { ConferenceLibrary } from '../library/conference-library.ts'
import { listen } from '../library/listen.ts'

export type Device = Pick<MediaDeviceInfo, 'kind' | 'deviceId' | 'label'>

/** Changes come in bursts, as when a dock is unplugged. */
const debounceMs = 300

/** Calls back with all devices of that kind after some of them have come or gone. */
export function followDevices(
  scope: Scope,
  { mediaDevices }: Pick<ConferenceLibrary, 'mediaDevices'>,
  kind: MediaDeviceKind,
  onChanged: (devices: Device[]) => void,
): void {
  let known: string | undefined
  let cancel: (() => void) | undefined
  listen(scope, mediaDevices, 'mediaDevices.devicechange', (all) => {
    cancel?.()
    cancel = scope.after(debounceMs, () => {
      const devices = all.filter((device) => device.kind === kind)
      const present = describe(devices)
      if (present === known) return
      known = present
      onChanged(devices)
    })
  })
}

/** The id "default" can refer to another device later, so its label counts too. */
const describe = (devices: Device[]) =>
  devices
    .map(({ deviceId, label }) => (deviceId === 'default' ? `default ${label}` : deviceId))
    .sort()
    .join()

export const listDevices = ({ mediaDevices }: Pick<ConferenceLibrary, 'mediaDevices'>): Promise<Device[]> =>
  new Promise((resolve) => mediaDevices.enumerateDevices(resolve))

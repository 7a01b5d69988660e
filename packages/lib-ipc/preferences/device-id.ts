import { installation } from '../settings/installation.ts'

const deviceIdKey = 'orvelle_device_id'

let id: string | undefined

/** Identifies this installation to the cloud and to other members; the same in every window. */
export function deviceId(): string {
  return (id ??= readDeviceId())
}

function readDeviceId(): string {
  const { formerDeviceIdKey } = installation().settings
  const former = localStorage.getItem(formerDeviceIdKey)
  if (former) localStorage.removeItem(formerDeviceIdKey)
  const id = former || localStorage.getItem(deviceIdKey) || crypto.randomUUID()
  localStorage.setItem(deviceIdKey, id)
  return id
}

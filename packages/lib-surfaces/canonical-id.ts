import type { SurfaceType } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { deviceId } from '@orvelle/lib-ipc/preferences/device-id.ts'

interface SurfaceIdentity {
  /** The device on which the surface lives; this one by default. */
  owner?: string
  surfaceType: SurfaceType
  /** The native window id, or the display's id. */
  nativeId: number
}

/** The name of a surface that is the same on every member's machine. */
export function makeCanonicalId({ owner = deviceId(), surfaceType, nativeId }: SurfaceIdentity): string {
  return `${owner}:${surfaceType}:${nativeId}`
}

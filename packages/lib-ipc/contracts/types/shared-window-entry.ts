import type { SurfaceType } from './surface-type.ts'

export interface SharedWindowEntry {
  wid: number
  type: SurfaceType
}

import type { Bounds } from './bounds.ts'

export interface OrvelleDisplay {
  displayId: number
  bounds: Bounds
  /** The bounds without task bar and menu bar. */
  workArea: Bounds
  /** 1 is 100 %. */
  scaleFactor: number
  /** The virtual desktop it shows, -1 while unknown. */
  spaceId: number
}

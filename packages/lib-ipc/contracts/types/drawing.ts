import type { Point } from './point.ts'
import type { SurfaceType } from './surface-type.ts'

/** A stroke on a shared surface; its clock and author name it. */
export interface Drawing {
  clock: number
  surfaceType: SurfaceType
  /** The author's device id. */
  authorId: string
  /** The canonical id of the surface. */
  receiverId: string
  colorId: number
  /** Fractions of the surface's size. */
  path: Point[]
}

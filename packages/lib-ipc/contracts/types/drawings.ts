import type { Point } from './geometry.ts'
import type { SurfaceType } from './surfaces.ts'

/** A stroke on a shared surface, identified by its clock and author. */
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

export interface DrawingPointUpdate {
  /** The stroke's clock. */
  drawingId: number
  authorId: string
  receiverId: string
  /** The point's index in the stroke. */
  pointId: number
  point: Point
}

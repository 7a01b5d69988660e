import type { Point } from './point.ts'

export interface DrawingPointUpdate {
  /** The stroke's clock. */
  drawingId: number
  authorId: string
  receiverId: string
  /** The point's place in the stroke. */
  pointId: number
  point: Point
}

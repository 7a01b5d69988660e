import type { Bounds } from './bounds.ts'
import type { OrvelleDisplay } from './orvelle-display.ts'

/** The display on which the application works, and the part of it that it uses. */
export interface ScreenBoundsRecord extends Bounds {
  maxX: number
  maxY: number
  display: OrvelleDisplay
  spaceId: number
}

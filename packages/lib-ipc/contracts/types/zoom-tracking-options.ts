import type { Bounds } from './bounds.ts'

/** How a window follows the scale of the display it is on. */
export interface ZoomTrackingOptions {
  wid: number
  /** The point that stays put when the window grows or shrinks; `top-left` when absent. */
  align?: 'top-left' | 'center'
  /** Bounds that are already scaled for the window's display. */
  scaledBounds?: Bounds
  /** Only the page zoom and the size limits follow the scale. */
  disableAutoResize?: boolean
}

import type { Bounds } from './bounds.ts'
import type { Size } from './size.ts'

/** Each kind of window reads the options that it knows and ignores the rest. */
export interface WindowCreationOptions {
  bounds?: Bounds
  /** Page zoom; 1 is 100 %. */
  zoom?: number
  queryParams?: Record<string, string>
  resizable?: boolean
  minWidth?: number
  minHeight?: number
  alwaysOnTop?: boolean
  /** Width by height. */
  aspectRatio?: number
  /** The part of the window, a frame of controls, that the aspect ratio leaves out. */
  aspectExemptSize?: Size
  nativeWindowControls?: boolean
  showOnCreate?: boolean
}

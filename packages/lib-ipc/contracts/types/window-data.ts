import type { SurfaceType } from './surface-type.ts'
import type { WindowSubrole } from './window-subrole.ts'

/** A window of a member's desktop, in screen coordinates. */
export interface WindowData {
  /** The native window id, or the display's id for a whole display. */
  id: number
  x: number
  y: number
  w: number
  h: number
  scaleFactor?: number
  spaceId: number
  fullscreen: boolean
  /** Lower is nearer the front. */
  order: number
  /** The application: its name on macOS, its executable's path on Windows. */
  owner: string
  title: string
  level?: number
  missionControl: boolean
  menuBars: number
  orvelle: boolean
  subrole: WindowSubrole
  nativeSubrole: string
  mainWindow: boolean
  pid: number
  visible?: boolean
  parent?: number
  /** macOS; 0 for none. */
  fullscreenGroupId?: number
  fullscreenGroupParentId?: number
  owningDisplayId?: number
  owningDisplayBoundsX?: number
  owningDisplayBoundsY?: number
  owningDisplayBoundsW?: number
  owningDisplayBoundsH?: number
  owningDisplayWorkAreaX?: number
  owningDisplayWorkAreaY?: number
  owningDisplayWorkAreaW?: number
  owningDisplayWorkAreaH?: number
  /** The application's own frame round a screen region. */
  mainShareBox?: boolean
  browserUrl?: string
  surfaceType: SurfaceType
  /** Names the surface on every member's machine. */
  canonicalId: string
  removed?: boolean
}

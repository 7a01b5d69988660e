import type { Point } from '@orvelle/lib-ipc/contracts/types/geometry.ts'

/** The broadcast channel on which the background process tells the overlays where the members' cursors are. */
export const cursorsChannel = 'overlay'

export interface CursorPoint {
  /** Fractions of the surface's work area. */
  position: Point
  /** The surface's canonical id. */
  targetId: string
}

export interface RemoteCursorUpdate {
  userJid: string
  isVisible: boolean
  colorId: number
  /** The member's first name. */
  label: string
  /** The points of the member's latest move; the cursor is at the last one. */
  cursorPath: CursorPoint[]
}

export type CursorMessage =
  { action: 'updateRemoteMouse'; update: RemoteCursorUpdate } | { action: 'deleteCursor'; userJid: string }

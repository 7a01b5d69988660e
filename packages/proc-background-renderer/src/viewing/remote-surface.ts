import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { SurfaceType, WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'

/** A window, display or terminal of another member, and the pair window that shows it here. */
export interface RemoteSurface {
  readonly sharer: SessionUser
  readonly surfaceType: SurfaceType
  /** Identifies the surface on every member's machine. */
  readonly canonicalId: string
  /** The id on the sharer's machine. It can equal the id of another member's window, or of a local one. */
  readonly remoteWindowId: number
  /** The pair window's id on this desktop; undefined until it is known. */
  readonly nativeWindowId: number | undefined
  /** The pair window's last known outer bounds; undefined while it opens. */
  readonly bounds: Bounds | undefined
  readonly isHidden: boolean
  readonly mode: WindowMode
  /** The part of the outer bounds that shows the surface, without border and controls. */
  getWorkArea(bounds: Bounds): Bounds
}

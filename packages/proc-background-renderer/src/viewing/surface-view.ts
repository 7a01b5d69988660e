import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { Bounds } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import type { ShownMenu, WindowData } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import type { WindowPlacement } from '@orvelle/lib-surfaces/window-placement.ts'
import type { PairWindow } from './pair-window.ts'

/** What differs between the kinds of surface: the window's page, its frame and what its size follows. */
export interface SurfaceView {
  readonly window: PairWindow
  /** A hint over the window tells the user whether remote control is on. */
  readonly showsHints: boolean
  /** The menus that lie over the picture and beside it, from back to front. */
  readonly menus?: readonly ShownMenu[]
  getWorkArea(bounds: Bounds): Bounds
  /** Takes each later record of the surface, changed or not. */
  update?(record: WindowData): void
  /** The sizes that the window may have on that display. */
  placementOn(display: OrvelleDisplay): WindowPlacement
  toggleMaximized?(): Promise<void>
  /** Undefined unless the window is maximised. */
  readonly boundsBeforeMaximize?: Bounds | undefined
}

/** Creates the window hidden and starts its page. The view ends with the scope. */
export type OpenView = (scope: Scope, record: WindowData, display: OrvelleDisplay) => Promise<SurfaceView>

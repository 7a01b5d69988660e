import type { Bounds, Size } from './types/geometry.ts'
import type { WindowSizeConstraints } from './types/windows.ts'

export interface SizeAnimation {
  newSize: Partial<Size>
  duration: number
  center?: boolean
  accountForZoom?: boolean
  updateMaxSize?: boolean
}

/** The requests of a page to its own window. Each uses the channel `reflexive-NAME` and has at most one argument. */
export interface ReflexiveWindow {
  getMyWebContentsId(): number
  getMyBrowserWindowId(): number
  minimize(): void
  /** Resolves when the window is hidden. */
  fadeOut(): void
  /** Resolves when the fade has begun. */
  fadeIn(): void
  moveTop(steal?: boolean): void
  getZoomFactor(): number
  getBounds(): Bounds
  setMaxWidth(width: number): void
  /** Resolves when the animation has ended. */
  setSizeAnimated(animation: SizeAnimation): void
  showInactive(): void
  hide(): void
  setBounds(request: { bounds: Partial<Bounds>; animate: boolean }): void
  setBoundsConstraints(constraints: WindowSizeConstraints): void
  setHasShadow(hasShadow: boolean): void
  toggleMaximize(): void
  close(): void
  /** Returns the work area of the display that contains the window's centre. */
  getMyDisplayBounds(): Bounds
}

export type ReflexiveReply = { result: 'success'; data?: unknown } | { result: 'failure'; error: string }

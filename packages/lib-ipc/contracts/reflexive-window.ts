import type { Bounds, Size } from './types/geometry.ts'
import type { WindowSizeConstraints } from './types/windows.ts'

export interface SizeAnimation {
  newSize: Partial<Size>
  duration: number
  center?: boolean
  accountForZoom?: boolean
  updateMaxSize?: boolean
}

/** What a page asks of the window that shows it, each on the channel `reflexive-` and its name, with one value at most. */
export interface ReflexiveWindow {
  getMyWebContentsId(): number
  getMyBrowserWindowId(): number
  minimize(): void
  /** Answers when the window is hidden. */
  fadeOut(): void
  /** Answers when the fade has begun. */
  fadeIn(): void
  moveTop(steal?: boolean): void
  getZoomFactor(): number
  getBounds(): Bounds
  setMaxWidth(width: number): void
  /** Answers at the end of the animation. */
  setSizeAnimated(animation: SizeAnimation): void
  showInactive(): void
  hide(): void
  setBounds(request: { bounds: Partial<Bounds>; animate: boolean }): void
  setBoundsConstraints(constraints: WindowSizeConstraints): void
  setHasShadow(hasShadow: boolean): void
  toggleMaximize(): void
  close(): void
  /** The work area of the display on which the window's centre lies. */
  getMyDisplayBounds(): Bounds
}

export type ReflexiveReply = { result: 'success'; data?: unknown } | { result: 'failure'; error: string }

import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { defineService } from '../rpc/service-descriptor.ts'
import type { Bounds, Point, Size } from './types/geometry.ts'
import type { WindowSizeConstraints, ZoomTrackingOptions } from './types/windows.ts'

type WindowEvents = {
  [focus: `focus-${number}`]: []
  [blur: `blur-${number}`]: []
  [move: `move-${number}`]: []
  [resize: `resize-${number}`]: []
  [zoomChanged: `zoom-changed-${number}`]: []
}

/** Moves, shows and watches windows by their id. Most operations do nothing if the window is destroyed. */
export interface BrowserWindowOrvelle extends Emits<WindowEvents> {
  moveAbove(id: number, mediaSourceId: string): Promise<void>
  /** With `steal` the application takes the focus first. */
  moveTop(id: number, steal?: boolean): Promise<void>
  showInactive(id: number): Promise<void>
  hide(id: number): Promise<void>
  /** Resolves when the fade has begun. */
  fadeIn(id: number, durationMs?: number): Promise<void>
  /** Resolves when the window is hidden. */
  fadeOut(id: number, durationMs?: number): Promise<void>
  isVisible(id: number): Promise<boolean>
  isFocused(id: number): Promise<boolean>
  isDestroyed(id: number): Promise<boolean>
  focus(id: number): Promise<void>
  blur(id: number): Promise<void>
  getZoom(id: number): Promise<number>
  getBounds(id: number): Promise<Bounds | null>
  setBounds(id: number, bounds: Partial<Bounds>, animate?: boolean): Promise<void>
  centerOnDisplayAtPoint(id: number, point: Point): Promise<void>
  /** Resolves when the animation has ended. */
  setSizeAnimated(
    id: number,
    newSize: Partial<Size>,
    durationMs: number,
    center?: boolean,
    accountForZoom?: boolean,
    updateMaxSize?: boolean,
  ): Promise<void>
  getCursorScreenPoint(): Promise<Point>
  getMediaSourceId(id: number): Promise<string | undefined>
  getWebContentsId(id: number): Promise<number | undefined>
  /** Resolves when the window has closed; rejects if there is no such window. */
  onClosed(id: number): Promise<void>
  setHasShadow(id: number, hasShadow: boolean): Promise<void>
  /** Returns the display's work area. */
  getDisplayNearestPoint(point: Point): Promise<Bounds>
  setOpacity(id: number, opacity: number): Promise<void>
  setPosition(id: number, x: number, y: number, animate?: boolean): Promise<void>
  getCenter(id: number): Promise<Point>
  /** Centres the window on its display. */
  setCenter(id: number): Promise<void>
  moveBy(id: number, dx: number, dy: number, animate?: boolean): Promise<void>
  setIgnoreMouseEvents(id: number, ignore: boolean): Promise<void>
  setResizable(id: number, isResizable: boolean): Promise<void>
  setAspectRatio(id: number, ratio: number, exemptSize?: Size): Promise<void>
  close(id: number): Promise<void>
  /** Returns the display's scale in percent, or 1 if no new window is tracked. */
  trackToAdjustZoom(options: ZoomTrackingOptions): Promise<number>
  untrackFromAdjustingZoom(id: number): Promise<void>
  forceUpdateZoomedWindow(id: number, overrides?: Partial<ZoomTrackingOptions>): Promise<void>
  /** Accepts a WebContents id as well as a window id. */
  getZoomFactor(id: number): Promise<number>
  minimize(id: number): Promise<void>
  toggleMaximize(id: number): Promise<void>
  sendToWebContents(webContentsId: number, channel: string, payload?: unknown): Promise<void>
  setBoundsConstraints(id: number, constraints: WindowSizeConstraints): Promise<void>
  setAlwaysOnTop(id: number, isAlwaysOnTop: boolean): Promise<void>
  toggleAlwaysOnTop(id: number): Promise<void>
  /** Starts forwarding the window's events. Each call adds another subscription. */
  subscribeToWindowEvents(id: number): Promise<void>
  /** Returns the work area of the display that contains the centre of the bounds. */
  getDisplayForWindowBounds(bounds: Bounds): Promise<Bounds>
}

export const browserWindowOrvelle = defineService<BrowserWindowOrvelle>('browser-window-orvelle', {
  moveAbove: 'function',
  moveTop: 'function',
  showInactive: 'function',
  hide: 'function',
  fadeIn: 'function',
  fadeOut: 'function',
  isVisible: 'function',
  isFocused: 'function',
  isDestroyed: 'function',
  focus: 'function',
  blur: 'function',
  getZoom: 'function',
  getBounds: 'function',
  setBounds: 'function',
  centerOnDisplayAtPoint: 'function',
  setSizeAnimated: 'function',
  getCursorScreenPoint: 'function',
  getMediaSourceId: 'function',
  getWebContentsId: 'function',
  onClosed: 'function',
  setHasShadow: 'function',
  getDisplayNearestPoint: 'function',
  setOpacity: 'function',
  setPosition: 'function',
  getCenter: 'function',
  setCenter: 'function',
  moveBy: 'function',
  setIgnoreMouseEvents: 'function',
  setResizable: 'function',
  setAspectRatio: 'function',
  close: 'function',
  trackToAdjustZoom: 'function',
  untrackFromAdjustingZoom: 'function',
  forceUpdateZoomedWindow: 'function',
  getZoomFactor: 'function',
  minimize: 'function',
  toggleMaximize: 'function',
  sendToWebContents: 'function',
  setBoundsConstraints: 'function',
  setAlwaysOnTop: 'function',
  toggleAlwaysOnTop: 'function',
  subscribeToWindowEvents: 'function',
  getDisplayForWindowBounds: 'function',
  on: 'event-function',
  off: 'event-function',
})

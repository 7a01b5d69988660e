import { type Api, call, events, service } from '../rpc/service-descriptor.ts'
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
export const browserWindowOrvelle = service('browser-window-orvelle', {
  ...events<WindowEvents>(),
  moveAbove: call<(id: number, mediaSourceId: string) => Promise<void>>(),
  /** With `steal` the window takes the focus first. */
  moveTop: call<(id: number, steal?: boolean) => Promise<void>>(),
  showInactive: call<(id: number) => Promise<void>>(),
  hide: call<(id: number) => Promise<void>>(),
  /** Resolves when the fade has begun. */
  fadeIn: call<(id: number, durationMs?: number) => Promise<void>>(),
  /** Resolves when the window is hidden. */
  fadeOut: call<(id: number, durationMs?: number) => Promise<void>>(),
  isVisible: call<(id: number) => Promise<boolean>>(),
  isFocused: call<(id: number) => Promise<boolean>>(),
  focus: call<(id: number) => Promise<void>>(),
  getBounds: call<(id: number) => Promise<Bounds | null>>(),
  setBounds: call<(id: number, bounds: Partial<Bounds>, animate?: boolean) => Promise<void>>(),
  getMediaSourceId: call<(id: number) => Promise<string | undefined>>(),
  getWebContentsId: call<(id: number) => Promise<number | undefined>>(),
  /** Resolves when the window has closed; rejects if there is no such window. */
  onClosed: call<(id: number) => Promise<void>>(),
  /** Returns the display's work area. */
  getDisplayNearestPoint: call<(point: Point) => Promise<Bounds>>(),
  setPosition: call<(id: number, x: number, y: number, animate?: boolean) => Promise<void>>(),
  setAspectRatio: call<(id: number, ratio: number, exemptSize?: Size) => Promise<void>>(),
  close: call<(id: number) => Promise<void>>(),
  forceUpdateZoomedWindow: call<(id: number, overrides?: Partial<ZoomTrackingOptions>) => Promise<void>>(),
  sendToWebContents: call<(webContentsId: number, channel: string, payload?: unknown) => Promise<void>>(),
  setBoundsConstraints: call<(id: number, constraints: WindowSizeConstraints) => Promise<void>>(),
  setAlwaysOnTop: call<(id: number, isAlwaysOnTop: boolean) => Promise<void>>(),
  toggleAlwaysOnTop: call<(id: number) => Promise<void>>(),
  /** Starts forwarding the window's events. Each call adds another subscription. */
  subscribeToWindowEvents: call<(id: number) => Promise<void>>(),

  // Served, but not called by any other process.
  isDestroyed: call<(id: number) => Promise<boolean>>(),
  blur: call<(id: number) => Promise<void>>(),
  getCursorScreenPoint: call<() => Promise<Point>>(),
  getZoom: call<(id: number) => Promise<number>>(),
  centerOnDisplayAtPoint: call<(id: number, point: Point) => Promise<void>>(),
  /** Resolves when the animation has ended. */
  setSizeAnimated:
    call<
      (
        id: number,
        newSize: Partial<Size>,
        durationMs: number,
        center?: boolean,
        accountForZoom?: boolean,
        updateMaxSize?: boolean,
      ) => Promise<void>
    >(),
  setHasShadow: call<(id: number, hasShadow: boolean) => Promise<void>>(),
  setOpacity: call<(id: number, opacity: number) => Promise<void>>(),
  getCenter: call<(id: number) => Promise<Point>>(),
  /** Centres the window on its display. */
  setCenter: call<(id: number) => Promise<void>>(),
  moveBy: call<(id: number, dx: number, dy: number, animate?: boolean) => Promise<void>>(),
  setIgnoreMouseEvents: call<(id: number, ignore: boolean) => Promise<void>>(),
  setResizable: call<(id: number, isResizable: boolean) => Promise<void>>(),
  /** Returns the display's scale in percent, or 1 if no new window is tracked. */
  trackToAdjustZoom: call<(options: ZoomTrackingOptions) => Promise<number>>(),
  untrackFromAdjustingZoom: call<(id: number) => Promise<void>>(),
  /** Accepts a WebContents id as well as a window id. */
  getZoomFactor: call<(id: number) => Promise<number>>(),
  minimize: call<(id: number) => Promise<void>>(),
  toggleMaximize: call<(id: number) => Promise<void>>(),
  /** Returns the work area of the display that contains the centre of the bounds. */
  getDisplayForWindowBounds: call<(bounds: Bounds) => Promise<Bounds>>(),
})
export type BrowserWindowOrvelle = Api<typeof browserWindowOrvelle>

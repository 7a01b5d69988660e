import type { ZoomTrackingOptions } from '@orvelle/lib-ipc/contracts/types/windows.ts'
import { parseMediaSourceId } from '@orvelle/lib-ipc/helpers/parse-media-source-id.ts'
import type { BrowserWindow } from '@orvelle/shell/electron.ts'
import { rescaledWindow } from './rescaled-window.ts'

export interface DisplayScales {
  /** Returns the scale of a window's display in percent, or undefined if it is unknown. */
  getDisplayScaleFactorForWindow(nativeWindowId: number): number | undefined
}

type Options = Partial<ZoomTrackingOptions>

/** Keeps a window's size, size limits and page zoom in sync with the scale of its display. */
export class WindowZoomTracker {
  readonly #window: BrowserWindow
  readonly #options: Options
  readonly #scales: DisplayScales
  readonly #onZoomed: (zoom: number) => void
  /** The scale that the window was last sized for, in percent. */
  #lastFactor = 100

  constructor(window: BrowserWindow, options: Options, scales: DisplayScales, onZoomed: (zoom: number) => void) {
    this.#window = window
    this.#options = options
    this.#scales = scales
    this.#onZoomed = onZoomed
    this.#lastFactor = this.displayScale
    window.on('moved', this.#onMoved)
    // A window that was created at a scaled size only needs its page's zoom.
    if (!options.scaledBounds) return
    if (window.isVisible()) this.#onFirstShown()
    else window.once('show', this.#onFirstShown)
  }

  /** The current scale of the window's display, in percent. */
  get displayScale(): number {
    if (this.#window.isDestroyed()) return this.#lastFactor
    const scale = this.#scales.getDisplayScaleFactorForWindow(parseMediaSourceId(this.#window.getMediaSourceId()))
    return scale !== undefined && scale > 0 ? scale : this.#lastFactor
  }

  /** Rescales the window if its display's scale has changed. The overrides apply to this call only. */
  update(overrides?: Options): void {
    const scale = this.displayScale
    if (scale !== this.#lastFactor) this.#applyScale(scale, { ...this.#options, ...overrides })
  }

  stop(): void {
    this.#window.off('moved', this.#onMoved)
    this.#window.off('show', this.#onFirstShown)
  }

  readonly #onMoved = () => this.update()
  readonly #onFirstShown = () => this.#applyScale(this.#lastFactor, this.#options)

  #applyScale(scale: number, { align = 'top-left', disableAutoResize }: Options): void {
    const window = this.#window
    if (window.isDestroyed() || window.webContents.isDestroyed()) return
    const now = { bounds: window.getBounds(), minimum: window.getMinimumSize(), maximum: window.getMaximumSize() }
    const { bounds, minimum, maximum } = rescaledWindow(now, { from: this.#lastFactor, to: scale }, align)
    this.#lastFactor = scale
    window.setMinimumSize(...minimum)
    window.setMaximumSize(...maximum)
    if (!disableAutoResize) window.setBounds(bounds)
    window.webContents.setZoomFactor(scale / 100)
    this.#onZoomed(scale / 100)
  }
}

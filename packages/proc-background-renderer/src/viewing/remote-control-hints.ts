import type { Point } from '@orvelle/lib-ipc/contracts/types/geometry.ts'
import { type RemoteControlHint, type WindowData, WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { pointInRect, toRect } from '@orvelle/lib-surfaces/rectangles.ts'
import { minBy } from 'es-toolkit'
import { isPublishedWindow, isSeeThrough } from '../sharing/window-exclusion.ts'
import type { PairWindow } from './pair-window.ts'

const controlHintMs = 1700
const viewHintMs = 2500

interface HintedSurface {
  readonly mode: WindowMode
  readonly window?: Pick<PairWindow, 'nativeId' | 'mediaSourceId' | 'bounds' | 'isFocused'>
}

export interface HintSurroundings {
  /** Makes the hint's window, unless it exists. */
  openHint(): void
  updateHint(hint: RemoteControlHint): void
  localWindows(): readonly WindowData[]
}

/** Decides when the hint that says whether remote control is on shows, and over which pair window. */
export class RemoteControlHints {
  readonly #surroundings: HintSurroundings
  /** The surface under the pointer. */
  #tracked: HintedSurface | undefined

  constructor(surroundings: HintSurroundings) {
    this.#surroundings = surroundings
  }

  /** Hints over a surface follow, so their window must be there in time. */
  prepare(): void {
    this.#surroundings.openHint()
  }

  mouseEntered(surface: HintedSurface): void {
    if (surface === this.#tracked) return
    if (this.#tracked) this.#hide()
    this.#tracked = surface
    if (surface.mode !== WindowMode.DRAW) this.show(surface)
  }

  /** The user may have switched the focused window with the keyboard, while the pointer is elsewhere. */
  modeChanged(surface: HintedSurface): void {
    if (surface !== this.#tracked && !surface.window?.isFocused) return
    if (surface.mode === WindowMode.DRAW) this.#hide()
    else this.show(surface)
  }

  show({ mode, window }: HintedSurface): void {
    const remoteControlEnabled = mode === WindowMode.CONTROL
    this.#surroundings.updateHint({
      id: window?.nativeId ?? 0,
      mediaSourceId: window?.mediaSourceId,
      remoteControlEnabled,
      bounds: window?.bounds ?? null,
      visible: true,
      timeout: remoteControlEnabled ? controlHintMs : viewHintMs,
    })
  }

  onMousePositionChanged(point: Point): void {
    if (!this.#tracked) return
    // The pointer passes through overlays and share boxes.
    const solid = this.#surroundings.localWindows().filter((local) => isPublishedWindow(local) && !isSeeThrough(local))
    const under = solid.filter((local) => pointInRect(toRect(local), point))
    if (minBy(under, ({ order }) => order)?.id !== this.#tracked.window?.nativeId) this.close(this.#tracked)
  }

  close(surface: HintedSurface): void {
    if (surface !== this.#tracked) return
    this.#tracked = undefined
    this.#hide()
  }

  #hide(): void {
    this.#surroundings.updateHint({ id: 0, bounds: null, visible: false, timeout: null })
  }
}

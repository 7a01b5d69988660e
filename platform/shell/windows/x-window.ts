import type { Rectangle } from 'electron'
import { ask, type AtomName, type XDisplay } from '../x11/x-display.ts'
import { sizeHints } from './size-hints.ts'
import type { WindowSettings } from './window-settings.ts'

const noDecorations = [2, 0, 0, 0, 0]
const fromApplication = 1
const staticGravity = 10
const allFourValues = 0xf00

/** A window's place on the desktop: carries out settings over the X11 protocol. */
export class XWindow {
  readonly id: number
  readonly #x: XDisplay

  constructor(x: XDisplay, id: number) {
    this.#x = x
    this.id = id
  }

  /** What the window manager reads when the window appears. */
  introduce(settings: WindowSettings): void {
    const x = this.#x
    x.setNumbers(this.id, '_NET_WM_PID', 'CARDINAL', [process.pid])
    if (!settings.isFramed) x.setNumbers(this.id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', noDecorations)
    this.setSizeLimits(settings)
    const states = [
      settings.level !== 'normal' && '_NET_WM_STATE_ABOVE',
      !settings.isInTaskbar && '_NET_WM_STATE_SKIP_TASKBAR',
      !settings.isInTaskbar && '_NET_WM_STATE_SKIP_PAGER',
    ].filter((state) => state !== false) as AtomName[]
    x.setNumbers(
      this.id,
      '_NET_WM_STATE',
      'ATOM',
      states.map((state) => x.atom(state)),
    )
    x.client.ConfigureWindow(this.id, { ...settings.bounds })
  }

  setSizeLimits(settings: WindowSettings): void {
    this.#x.setNumbers(this.id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', sizeHints(settings))
  }

  setState(state: AtomName, isOn: boolean, second?: AtomName): void {
    const atoms = [this.#x.atom(state), second ? this.#x.atom(second) : 0]
    this.#x.tellWindowManager(this.id, '_NET_WM_STATE', [isOn ? 1 : 0, ...atoms, fromApplication])
  }

  setOpacity(opacity: number): void {
    this.#x.setNumbers(this.id, '_NET_WM_WINDOW_OPACITY', 'CARDINAL', [Math.round(opacity * 0xffffffff)])
  }

  /** An empty input region lets the pointer reach what lies below. */
  setClickThrough(isOn: boolean): void {
    const { shape } = this.#x.extensions
    if (isOn) shape.Rectangles(shape.Op.Set, shape.Kind.Input, this.id, 0, 0, [])
    else shape.Mask(shape.Op.Set, shape.Kind.Input, this.id, 0, 0, 0)
  }

  moveResize({ x, y, width, height }: Rectangle): void {
    const values = allFourValues | staticGravity | (fromApplication << 12)
    this.#x.tellWindowManager(this.id, '_NET_MOVERESIZE_WINDOW', [values, x, y, width, height])
  }

  activate(): void {
    this.#x.tellWindowManager(this.id, '_NET_ACTIVE_WINDOW', [2, 0, 0])
  }

  map(): void {
    this.#x.client.MapWindow(this.id)
  }

  /** Takes the window off the desktop; the window manager forgets it until it is mapped again. */
  withdraw(): void {
    this.#x.client.UnmapWindow(this.id)
    this.#x.client.SendEvent(this.#x.root, 0, 0x180000, {
      name: 'UnmapNotify',
      event: this.#x.root,
      wid: this.id,
      fromConfigure: 0,
    })
  }

  async bounds(): Promise<Rectangle> {
    const { client, root } = this.#x
    const [size, place] = await Promise.all([
      ask<{ width: number; height: number }>((answer) => client.GetGeometry(this.id, answer)),
      ask<{ destX: number; destY: number }>((answer) => client.TranslateCoordinates(this.id, root, 0, 0, answer)),
    ])
    return { x: place.destX, y: place.destY, width: size.width, height: size.height }
  }
}

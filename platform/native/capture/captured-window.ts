import type { Point, Rectangle } from 'electron'
import { ask } from '@orvelle/shell/x11/x-display.ts'
import { overlapOf } from '@orvelle/shell/screen/nearest-display.ts'
import type { PictureDisplay } from '../pictures/picture-display.ts'
import type { SharedPicture } from '../pictures/shared-picture.ts'

const operation = { replace: 1, over: 3 }
const withChildren = 1

interface Geometry {
  width: number
  height: number
  borderWidth: number
}

/**
 * The picture of a window, also where others cover it or the screen ends, or of the whole desktop when the window is
 * the root. A minimized window keeps its last picture.
 */
export class CapturedWindow {
  readonly id: number
  /** On the desktop; empty until the window has been seen. */
  bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 }
  /** The frame that the window manager put around the window, or the window itself. */
  top = 0
  readonly #display: PictureDisplay
  readonly #onMove: () => void
  readonly #damage: number
  #endWatch = () => {}
  #pixmap = 0
  #picture = 0
  /** Where the window begins in the pixmap of its frame. */
  #offset: Point = { x: 0, y: 0 }

  constructor(display: PictureDisplay, id: number, onMove: () => void) {
    this.id = id
    this.#display = display
    this.#onMove = onMove
    this.#damage = display.x.client.AllocID()
    display.damage.Create(this.#damage, id, display.damage.ReportLevel!.NonEmpty)
  }

  /** Looks where the window is now. Fails when it has gone. */
  async locate(): Promise<void> {
    const { client, root } = this.#display.x
    const top = await this.#findTop()
    if (top !== this.top) this.#follow(top)
    const toPoint = (target: number) =>
      ask<{ destX: number; destY: number }>((answer) => client.TranslateCoordinates(this.id, target, 0, 0, answer))
    const [size, frame, inFrame, onDesktop] = await Promise.all([
      ask<Geometry>((answer) => client.GetGeometry(this.id, answer)),
      ask<Geometry>((answer) => client.GetGeometry(top, answer)),
      toPoint(top),
      toPoint(root),
    ])
    if (!(await this.#takePicture())) return
    this.#offset = { x: inFrame.destX + frame.borderWidth, y: inFrame.destY + frame.borderWidth }
    this.bounds = { x: onDesktop.destX, y: onDesktop.destY, width: size.width, height: size.height }
  }

  /** From now on the display reports a change again. */
  awaitChange(): void {
    this.#display.damage.Subtract(this.#damage, 0, 0)
  }

  /** Draws what lies in this area of the desktop to a place in the target. */
  draw(target: SharedPicture, area: Rectangle, place: Point, scale: number, isOver: boolean): void {
    const part = overlapOf(this.bounds, area)
    if (part.width <= 0 || part.height <= 0) return
    const { render } = this.#display
    render.SetPictureTransform(this.#picture, [1 / scale, 0, 0, 0, 1 / scale, 0, 0, 0, 1])
    render.SetPictureFilter(this.#picture, scale === 1 ? 'nearest' : 'bilinear')
    render.Composite(
      isOver ? operation.over : operation.replace,
      this.#picture,
      0,
      target.id,
      Math.round((this.#offset.x + part.x - this.bounds.x) * scale),
      Math.round((this.#offset.y + part.y - this.bounds.y) * scale),
      0,
      0,
      place.x + Math.round((part.x - area.x) * scale),
      place.y + Math.round((part.y - area.y) * scale),
      Math.round(part.width * scale),
      Math.round(part.height * scale),
    )
  }

  end(): void {
    this.#endWatch()
    this.#display.damage.Destroy(this.#damage)
    this.#freePicture()
  }

  async #findTop(): Promise<number> {
    const { client, root } = this.#display.x
    for (let window = this.id; ;) {
      const { parent } = await ask<{ parent: number }>((answer) => client.QueryTree(window, answer))
      if (parent === root || parent === 0) return window
      window = parent
    }
  }

  #follow(top: number): void {
    const { x } = this.#display
    const { composite } = x.extensions
    this.#endWatch()
    this.top = top
    const windows = new Set([top, this.id])
    const ends = [...windows].map((window) => x.watch(window, x.client.eventMask.StructureNotify!, this.#onMove))
    this.#endWatch = () => ends.forEach((end) => end())
    // Gives the window a pixmap of its own, should no compositor have done it, until the connection ends.
    if (top !== x.root) composite.RedirectWindow(top, composite.Redirect.Automatic)
  }

  /** Each new size and each return to the screen brings the frame a new pixmap. */
  async #takePicture(): Promise<boolean> {
    const { x, render } = this.#display
    const { client } = x
    const isRoot = this.top === x.root
    const pixmap = isRoot ? 0 : client.AllocID()
    const { visual } = await ask<{ visual: number }>((answer) => client.GetWindowAttributes(this.top, answer))
    if (!isRoot) {
      x.extensions.composite.NameWindowPixmap(this.top, pixmap)
      // A window that is not on the screen has none.
      const isNamed = await ask((answer) => client.GetGeometry(pixmap, answer)).then(
        () => true,
        () => false,
      )
      if (!isNamed) return false
    }
    this.#freePicture()
    this.#pixmap = pixmap
    this.#picture = client.AllocID()
    const settings = isRoot ? { subwindowMode: withChildren } : {}
    render.CreatePicture(this.#picture, pixmap || x.root, render.findVisualFormat(visual), settings)
    return true
  }

  #freePicture(): void {
    if (this.#picture) this.#display.render.FreePicture(this.#picture)
    if (this.#pixmap) this.#display.x.client.FreePixmap(this.#pixmap)
    this.#picture = this.#pixmap = 0
  }
}

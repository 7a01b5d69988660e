import type { Point } from 'electron'
import type { NativeImage } from '../images/native-image.ts'
import type { Render } from '../images/render.ts'
import type { XDisplay } from '../x11/x-display.ts'

const parentRelative = 1
const pixelsInRows = 2
const iconSize = 22
const hasMinimum = 16
const edgeColours = 2

/** A mouse button released over an icon. */
export interface IconPress {
  button: number
  place: Point
}

/** The window of one tray icon. The tray decides its position and size. */
export class TrayIcon {
  readonly #x: XDisplay
  readonly #render: Render
  readonly #onPress: (press: IconPress) => void
  readonly #image: NativeImage
  #window = 0
  #format = 0
  #size = { width: iconSize, height: iconSize }
  #stopWatching = () => {}

  constructor(x: XDisplay, render: Render, image: NativeImage, onPress: (press: IconPress) => void) {
    this.#x = x
    this.#render = render
    this.#image = image
    this.#onPress = onPress
  }

  /** Creates the window: transparent if the tray offers such a visual, otherwise with the tray's background. */
  open(offeredVisual: number): number {
    const { client, display, root } = this.#x
    const { depths, root_visual: rootVisual } = display.screen[0]!
    const isSeeThrough = offeredVisual in (depths[32] ?? {})
    const visual = isSeeThrough ? offeredVisual : rootVisual
    const colormap = isSeeThrough ? client.AllocID() : 0
    if (isSeeThrough) client.CreateColormap(colormap, root, visual, 0)
    const background = isSeeThrough
      ? { backgroundPixel: 0, borderPixel: 0, colormap }
      : { backgroundPixmap: parentRelative }
    const window = client.AllocID()
    const depth = isSeeThrough ? 32 : 0
    client.CreateWindow(window, root, 0, 0, iconSize, iconSize, 0, depth, 0, isSeeThrough ? visual : 0, background)
    this.#x.setNumbers(window, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', [
      hasMinimum,
      ...[0, 0, 0, 0],
      ...[iconSize, iconSize],
      ...Array<number>(11).fill(0),
    ])
    this.#window = window
    this.#format = this.#render.findVisualFormat(visual)
    const { ButtonPress, ButtonRelease, Exposure, StructureNotify } = client.eventMask as Record<string, number>
    this.#stopWatching = this.#x.watch(window, ButtonPress! | ButtonRelease! | Exposure! | StructureNotify!, (event) =>
      this.#onEvent(event),
    )
    return window
  }

  close(): void {
    if (!this.#window) return
    this.#stopWatching()
    this.#x.client.DestroyWindow(this.#window)
    this.#window = 0
  }

  #onEvent(event: X11Event): void {
    if (event.name === 'ConfigureNotify') this.#size = { width: event.width, height: event.height }
    if (event.name === 'ConfigureNotify' || event.name === 'Expose') this.#draw()
    if (event.name === 'ButtonRelease') {
      this.#onPress({ button: event.keycode, place: { x: event.rootx, y: event.rooty } })
    }
  }

  #draw(): void {
    const { width, height } = this.#size
    const side = Math.min(width, height)
    if (!this.#window || !side || this.#image.isEmpty()) return
    const { client } = this.#x
    const render = this.#render
    const [pixmap, context, source, target] = [client.AllocID(), client.AllocID(), client.AllocID(), client.AllocID()]
    const { width: columns, height: rows } = this.#image.getSize()
    client.CreatePixmap(pixmap, this.#window, 32, columns, rows)
    client.CreateGC(context, pixmap)
    client.PutImage(pixelsInRows, pixmap, context, columns, rows, 0, 0, 0, 32, this.#image.toPremultipliedBgra())
    render.CreatePicture(source, pixmap, render.rgba32, { repeat: edgeColours })
    render.SetPictureTransform(source, [columns / side, 0, 0, 0, rows / side, 0, 0, 0, 1])
    render.SetPictureFilter(source, 'bilinear')
    render.CreatePicture(target, this.#window, this.#format)
    client.ClearArea(this.#window, 0, 0, width, height, 0)
    const [left, top] = [(width - side) >> 1, (height - side) >> 1]
    render.Composite(render.PictOp.Over, source, 0, target, 0, 0, 0, 0, left, top, side, side)
    render.FreePicture(source)
    render.FreePicture(target)
    client.FreeGC(context)
    client.FreePixmap(pixmap)
    for (const id of [pixmap, context, source, target]) client.ReleaseID(id)
  }
}

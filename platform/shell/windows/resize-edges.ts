import type { XDisplay } from '../x11/x-display.ts'
import { buttonsReleased } from './buttons-released.ts'

const inputOnly = 2
const bandPixels = 5
const fromPager = 2
const cancel = 11

/** For each edge and corner: its sides, its _NET_WM_MOVERESIZE direction and its cursor glyph. */
const edges = [
  { x: -1, y: -1, direction: 0, glyph: 134 },
  { x: 0, y: -1, direction: 1, glyph: 138 },
  { x: 1, y: -1, direction: 2, glyph: 136 },
  { x: 1, y: 0, direction: 3, glyph: 96 },
  { x: 1, y: 1, direction: 4, glyph: 14 },
  { x: 0, y: 1, direction: 5, glyph: 16 },
  { x: -1, y: 1, direction: 6, glyph: 12 },
  { x: -1, y: 0, direction: 7, glyph: 70 },
]

/**
 * The resize handles along the edges of a frameless window. They are input-only child windows, so that we receive the
 * button press and can pass it on to the window manager.
 */
export class ResizeEdges {
  readonly #x: XDisplay
  readonly #bands: { id: number; edge: (typeof edges)[number]; endWatch: () => void }[]

  constructor(x: XDisplay, window: number) {
    this.#x = x
    const { client } = x
    const font = client.AllocID()
    client.OpenFont(font, 'cursor')
    this.#bands = edges.map((edge) => {
      const [id, cursor] = [client.AllocID(), client.AllocID()]
      const [black, white] = [
        { R: 0, G: 0, B: 0 },
        { R: 65535, G: 65535, B: 65535 },
      ]
      client.CreateGlyphCursor(cursor, font, font, edge.glyph, edge.glyph + 1, black, white)
      client.CreateWindow(id, window, 0, 0, 1, 1, 0, 0, inputOnly, 0, { cursor })
      client.FreeCursor(cursor)
      const endWatch = x.watch(id, client.eventMask.ButtonPress!, ({ rootx, rooty, keycode: button, time }) => {
        // Release the implicit grab of the button press, so that the window manager can grab the pointer.
        client.UngrabPointer(time)
        const resize = (direction: number) =>
          x.tellWindowManager(window, '_NET_WM_MOVERESIZE', [rootx, rooty, direction, button, fromPager])
        resize(edge.direction)
        // A busy window manager grabs the pointer after the release and would let the window follow it until a click.
        void buttonsReleased(x).then(() => resize(cancel))
      })
      return { id, edge, endWatch }
    })
    client.CloseFont(font)
  }

  /** Fits the handles to the window's size. */
  fit({ width, height }: { width: number; height: number }): void {
    const place = (side: number, length: number) => {
      if (side < 0) return { at: 0, long: bandPixels }
      if (side > 0) return { at: length - bandPixels, long: bandPixels }
      return { at: bandPixels, long: Math.max(1, length - 2 * bandPixels) }
    }
    for (const { id, edge } of this.#bands) {
      const [across, down] = [place(edge.x, width), place(edge.y, height)]
      const bounds = { x: across.at, y: down.at, width: across.long, height: down.long }
      this.#x.client.ConfigureWindow(id, { ...bounds, stackMode: 0 })
      this.#x.client.MapWindow(id)
    }
  }

  remove(): void {
    for (const { id } of this.#bands) this.#x.client.DestroyWindow(id)
    this.end()
  }

  /** Called when the window and its handles have been destroyed. */
  end(): void {
    for (const { endWatch } of this.#bands) endWatch()
  }
}

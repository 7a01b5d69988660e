import type { Point, Rectangle } from 'electron'
import { readDisplays } from '@orvelle/shell/screen/read-displays.ts'
import { ask } from '@orvelle/shell/x11/x-display.ts'
import { arrangePicture, type Arrangement } from '../pictures/arrange-picture.ts'
import { framePixels } from '../pictures/convert-colours.ts'
import { extendEdges } from '../pictures/extend-edges.ts'
import type { PictureDisplay } from '../pictures/picture-display.ts'
import { writePlaces } from '../pictures/place-rows.ts'
import { SharedPicture } from '../pictures/shared-picture.ts'
import { createVideoFrame, type VideoFrame } from '../pictures/video-frame.ts'
import type { CaptureRequest } from './capture-request.ts'
import { CapturedWindow } from './captured-window.ts'
import { DisplayBorder } from './display-border.ts'

/** A part of the desktop that has a place in the picture, with the windows seen in it, the lowest first. */
interface View {
  area: Rectangle
  place: Point
  windows: CapturedWindow[]
}

/** The one picture of everything that a member shares. */
export class DesktopPicture {
  readonly #display: PictureDisplay
  readonly #onChange: () => void
  readonly #windows = new Map<number, CapturedWindow>()
  #request: CaptureRequest
  #isArranged = false
  #arrangement: Arrangement | undefined
  #views: View[] = []
  #shared: SharedPicture | undefined
  #border: DisplayBorder | undefined

  constructor(display: PictureDisplay, request: CaptureRequest, onChange: () => void) {
    this.#display = display
    this.#request = request
    this.#onChange = onChange
    display.x.client.on('event', ({ name }) => {
      if (name === 'DamageNotify') onChange()
    })
  }

  get isEmpty(): boolean {
    return this.#views.length === 0
  }

  show(request: CaptureRequest): void {
    this.#request = request
    this.#rearrange()
  }

  /** Draws the present state into a frame; a new one when the size has changed. */
  async read(frame: VideoFrame): Promise<VideoFrame> {
    if (!this.#isArranged) {
      await this.#arrange().catch((error: unknown) => {
        this.#isArranged = false // The next change tries again.
        throw error
      })
    }
    const { width, height, scale, places } = this.#arrangement!
    const shared = this.#shared!
    for (const window of this.#windows.values()) window.awaitChange()
    for (const { area, place, windows } of this.#views) {
      windows.forEach((window, index) => window.draw(shared, area, place, scale, index > 0))
    }
    await shared.read()
    extendEdges(shared.pixels, width, places)
    const target = frame.width === width && frame.height === height ? frame : createVideoFrame(width, height)
    framePixels(shared.pixels, target)
    writePlaces(target, places)
    return target
  }

  async end(): Promise<void> {
    for (const window of this.#windows.values()) window.end()
    this.#windows.clear()
    this.#border?.end()
    await this.#shared?.end()
  }

  readonly #rearrange = () => {
    this.#isArranged = false
    this.#onChange()
  }

  async #arrange(): Promise<void> {
    this.#isArranged = true // A move from here on asks for another round.
    const { windows, attachedWindows, display, displaySize } = this.#request
    const views = display ? await this.#displayView(display.id) : await this.#windowViews(windows, attachedWindows)
    const sizes = views.map(({ id, area }) => ({ id, width: area.width, height: area.height }))
    this.#arrangement = arrangePicture(sizes, displaySize)
    this.#views = views.map((view, index) => ({ ...view, place: this.#arrangement!.places[index]! }))
    this.#shared = await SharedPicture.fit(this.#display, this.#arrangement, this.#shared)
    this.#shared.clear()
    this.#drawBorder(display?.borderColor, views[0]?.area)
  }

  async #displayView(id: number): Promise<(Omit<View, 'place'> & { id: number })[]> {
    const display = (await readDisplays(this.#display.x)).find((display) => display.id === id)
    const [desktop] = await this.#follow(display ? [this.#display.x.root] : [])
    return display && desktop ? [{ id, area: display.bounds, windows: [desktop] }] : []
  }

  async #windowViews(ids: readonly number[], attachedIds: readonly number[]) {
    const { client, root } = this.#display.x
    const present = await this.#follow([...ids, ...attachedIds])
    const { children } = await ask<{ children: number[] }>((answer) => client.QueryTree(root, answer))
    const height = (window: CapturedWindow) => children.indexOf(window.top)
    const attached = present.filter(({ id }) => attachedIds.includes(id)).sort((a, b) => height(a) - height(b))
    return present
      .filter(({ id }) => ids.includes(id))
      .map((window) => ({
        id: window.id,
        area: window.bounds,
        windows: [window, ...attached.filter((other) => height(other) > height(window))],
      }))
  }

  /** Captures these windows and no others; answers those that can be seen. */
  async #follow(ids: readonly number[]): Promise<CapturedWindow[]> {
    for (const [id, window] of this.#windows) {
      if (ids.includes(id)) continue
      window.end()
      this.#windows.delete(id)
    }
    for (const id of ids) {
      if (!this.#windows.has(id)) this.#windows.set(id, new CapturedWindow(this.#display, id, this.#rearrange))
    }
    const windows = ids.map((id) => this.#windows.get(id)!)
    // A window that has just gone keeps its last picture until the member's list of windows says so too.
    await Promise.allSettled(windows.map((window) => window.locate()))
    return windows.filter(({ bounds }) => bounds.width > 0)
  }

  #drawBorder(color: number | undefined, area: Rectangle | undefined): void {
    this.#border?.end()
    this.#border = color !== undefined && area ? new DisplayBorder(this.#display.x, area, color) : undefined
  }
}

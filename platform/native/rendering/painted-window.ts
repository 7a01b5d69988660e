import { isDeepStrictEqual } from 'node:util'
import { Scope } from '@orvelle/lib-base/scope.ts'
import { ask } from '@orvelle/shell/x11/x-display.ts'
import type { Rectangle, Size } from 'electron'
import { readPixels } from '../pictures/convert-colours.ts'
import { allRows, copyPixels, noRows, type Rows } from '../pictures/exact-picture.ts'
import { settled, type PictureDisplay } from '../pictures/picture-display.ts'
import type { Place } from '../pictures/place.ts'
import { SharedPicture } from '../pictures/shared-picture.ts'
import type { VideoFrame } from '../pictures/video-frame.ts'
import type { UnpackedPicture } from './picture-unpacker.ts'
import { stretchPicture } from './stretch-picture.ts'
import { type Insets, videoArea, type VideoPart } from './video-part.ts'

const copyFromParent = 0
const opaque = 0xff000000

/**
 * A child window that shows video inside a host window. The host doesn't paint over it, and pointer events pass through
 * to the host's page. It is mapped with its first frame.
 */
export class PaintedWindow {
  readonly #display: PictureDisplay
  readonly #window: number
  readonly #target: number
  readonly #scope = new Scope()
  #hostSize: Size = { width: 1, height: 1 }
  #insets: Insets
  /** Rounded up to an even size because of chroma subsampling. The video may be one pixel smaller. */
  #picture: SharedPicture | undefined
  /** What the picture was read from. */
  #source: { picture: VideoFrame | UnpackedPicture; place: Place } | undefined
  #isGone = false

  private constructor(display: PictureDisplay, part: VideoPart, visual: number) {
    const { host, insets, color } = part
    const { x, render } = display
    const { client, extensions } = x
    const { shape } = extensions
    this.#display = display
    this.#insets = insets
    this.#window = client.AllocID()
    const like = copyFromParent
    const backgroundPixel = (opaque | color) >>> 0
    client.CreateWindow(this.#window, host, 0, 0, 1, 1, 0, like, like, like, { backgroundPixel })
    shape.Rectangles(shape.Op.Set, shape.Kind.Input, this.#window, 0, 0, [])
    this.#target = client.AllocID()
    render.CreatePicture(this.#target, this.#window, render.findVisualFormat(visual))
    const onHostSize = ({ width, height }: Size) => {
      this.#hostSize = { width, height }
      this.#place()
      this.#draw()
    }
    const endHostWatch = x.watch(host, client.eventMask.StructureNotify!, (event) => {
      if (event.name === 'DestroyNotify') this.#isGone = true
      if (event.name === 'ConfigureNotify') onHostSize(event)
    })
    this.#scope.add(endHostWatch)
    // Asked for only now that changes are reported, so that none is missed.
    client.GetGeometry(host, (error, size) => {
      if (error) this.#isGone = true
      else onHostSize(size)
      return true
    })
    this.#scope.add(x.watch(this.#window, client.eventMask.Exposure!, () => this.#draw()))
  }

  /** Throws if the host window no longer exists. */
  static async open(display: PictureDisplay, part: VideoPart): Promise<PaintedWindow> {
    const { client } = display.x
    const { visual } = await ask<{ visual: number }>((answer) => client.GetWindowAttributes(part.host, answer))
    return new PaintedWindow(display, part, visual)
  }

  get pixelCount(): number {
    return this.#picture?.pixels.length ?? 0
  }

  setInsets(insets: Insets): void {
    this.#insets = insets
    this.#place()
    this.#draw()
  }

  /** Draws the given part of the picture. Returns whether it is now on the screen. */
  async paint(picture: VideoFrame | UnpackedPicture, place: Place): Promise<boolean> {
    const { x, y, width, height } = place
    const whole = { width: width + (width % 2), height: height + (height % 2) }
    this.#picture = await SharedPicture.fit(this.#display, whole, this.#picture)
    const part = { x, y, ...whole }
    let written = allRows
    if ('pixels' in picture) written = copyPixels(picture, part, this.#picture.pixels, this.#rowsToCopy(picture, place))
    else readPixels(picture, part, this.#picture.pixels, this.#formerFrameLike(picture, place))
    this.#source = { picture, place }
    this.#picture.write(written)
    this.#place()
    this.#display.x.client.MapWindow(this.#window)
    this.#draw()
    await settled(this.#display.x)
    return !this.#isGone
  }

  async end(): Promise<void> {
    this.#scope.end()
    this.#display.render.FreePicture(this.#target)
    this.#display.x.client.DestroyWindow(this.#window)
    await this.#picture?.end()
  }

  get #area(): Rectangle {
    const { width: across, height: down } = this.#source?.place ?? this.#hostSize
    const { x, y, width, height } = videoArea({ x: 0, y: 0, ...this.#hostSize }, this.#insets, across / down)
    return {
      x: Math.round(x),
      y: Math.round(y),
      width: Math.max(1, Math.round(width)),
      height: Math.max(1, Math.round(height)),
    }
  }

  #rowsToCopy(picture: UnpackedPicture, place: Place): Rows {
    const { picture: former, place: formerPlace } = this.#source ?? {}
    const isSameMemory = former && 'pixels' in former && former.pixels === picture.pixels
    if (!isSameMemory || !isDeepStrictEqual(formerPlace, place)) return allRows
    if (former === picture) return noRows
    return former.number === picture.number - 1 ? picture.changed : allRows
  }

  #formerFrameLike({ width, height }: VideoFrame, place: Place): VideoFrame | undefined {
    const { picture: former, place: formerPlace } = this.#source ?? {}
    if (!former || 'pixels' in former || former.width !== width || former.height !== height) return undefined
    return isDeepStrictEqual(formerPlace, place) ? former : undefined
  }

  #place(): void {
    this.#display.x.client.ConfigureWindow(this.#window, { ...this.#area })
  }

  /** Stretches the last picture over the whole window. */
  #draw(): void {
    if (this.#picture && this.#source) {
      stretchPicture(this.#display, this.#picture.id, this.#source.place, this.#target, this.#area)
    }
  }
}

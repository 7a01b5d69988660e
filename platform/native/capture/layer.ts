import type { Point, Rectangle } from 'electron'
import { overlapOf } from '@orvelle/shell/screen/nearest-display.ts'
import type { PictureDisplay } from '../pictures/picture-display.ts'

/** A picture that lies somewhere on the desktop. */
export interface Layer {
  /** Its id in the render extension. */
  picture: number
  /** Where on the desktop its first pixel lies. */
  origin: Point
  /** The parts of the desktop that it covers. */
  parts: readonly Rectangle[]
  isOpaque: boolean
}

/** An area of the desktop with what is seen in it, the lowest layer first. */
export interface View {
  id: number
  area: Rectangle
  layers: readonly Layer[]
}

/** Draws the view to a place in the target picture. */
export function drawView({ render }: PictureDisplay, { area, layers }: View, target: number, place: Point, scale = 1) {
  const scaled = (length: number) => Math.round(length * scale)
  layers.forEach(({ picture, origin, parts }, index) => {
    render.SetPictureTransform(picture, [1 / scale, 0, 0, 0, 1 / scale, 0, 0, 0, 1])
    render.SetPictureFilter(picture, scale === 1 ? 'nearest' : 'bilinear')
    const operation = index === 0 ? render.PictOp.Src : render.PictOp.Over
    for (const { x, y, width, height } of parts.map((part) => overlapOf(part, area))) {
      if (width === 0 || height === 0) continue
      const from = [scaled(x - origin.x), scaled(y - origin.y)]
      const to = [place.x + scaled(x - area.x), place.y + scaled(y - area.y)]
      render.Composite(operation, picture, 0, target, ...from, 0, 0, ...to, scaled(width), scaled(height))
    }
  })
}

/** Leaves out the layers that lie wholly behind an opaque one, such as all but one of several maximized windows. */
export function withoutCovered(layers: readonly Layer[], area: Rectangle): Layer[] {
  return layers.filter(({ parts }, index) => {
    const covers = layers.slice(index + 1).flatMap((layer) => (layer.isOpaque ? layer.parts : []))
    return parts.some((part) => !covers.some((cover) => contains(cover, overlapOf(part, area))))
  })
}

function contains(outer: Rectangle, inner: Rectangle): boolean {
  const { width, height } = overlapOf(outer, inner)
  return width * height === inner.width * inner.height
}

import type { Size } from 'electron'
import type { PictureDisplay } from '../pictures/picture-display.ts'

const replace = 1
const depth = 24
/** Keeps the edges from fading. */
const repeatEdges = 3

/** Draws the upper left part of a picture, of the size `from`, over the whole target, of the size `to`. */
export function stretchPicture(display: PictureDisplay, picture: number, from: Size, target: number, to: Size): void {
  const { render, x } = display
  const [across, down] = [from.width / to.width, from.height / to.height]
  if (Math.max(across, down) <= 2) {
    render.SetPictureTransform(picture, [across, 0, 0, 0, down, 0, 0, 0, 1])
    render.SetPictureFilter(picture, across === 1 && down === 1 ? 'nearest' : 'bilinear')
    return render.Composite(replace, picture, 0, target, 0, 0, 0, 0, 0, 0, Math.ceil(to.width), Math.ceil(to.height))
  }
  // The filter makes each pixel from only 2 × 2, and would lose thin lines if the picture shrank further in one step.
  const half = { width: from.width / 2, height: from.height / 2 }
  const [pixmap, halved] = [x.client.AllocID(), x.client.AllocID()]
  x.client.CreatePixmap(pixmap, x.root, depth, Math.ceil(half.width), Math.ceil(half.height))
  render.CreatePicture(halved, pixmap, render.rgb24, { repeat: repeatEdges })
  stretchPicture(display, picture, from, halved, half)
  stretchPicture(display, halved, half, target, to)
  render.FreePicture(halved)
  x.client.FreePixmap(pixmap)
  for (const id of [pixmap, halved]) x.client.ReleaseID(id)
}

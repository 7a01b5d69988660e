import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openPictureDisplay } from '../pictures/picture-display.ts'
import { SharedPicture } from '../pictures/shared-picture.ts'
import { drawView } from './layer.ts'

test('a rounded menu has no black corners', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const pictures = await openPictureDisplay(display)
  const { client, root } = pictures.x
  onTestFinished(() => client.terminate())
  const { render } = pictures
  const size = { width: 100, height: 60 }
  const area = { x: 30, y: 20, ...size }
  const [pixmap, picture, radius] = [client.AllocID(), client.AllocID(), 8]
  client.CreatePixmap(pixmap, root, 32, size.width, size.height)
  render.CreatePicture(picture, pixmap, render.rgba32, {})
  const fill = (opacity: number, ...place: number[]) =>
    render.FillRectangles(render.PictOp.Src, picture, [opacity, opacity, opacity, opacity], place)
  fill(0, 0, 0, size.width, size.height)
  fill(1, radius, 0, size.width - 2 * radius, size.height)
  fill(1, 0, radius, size.width, size.height - 2 * radius)

  const target = await SharedPicture.fit(pictures, size)
  const layer = { picture, origin: area, parts: [area], isOpaque: false }
  drawView(pictures, { id: 1, area, layers: [layer] }, target.id, { x: 0, y: 0 })
  await target.read()
  expect(new Set(target.pixels.map((pixel) => pixel & 0xffffff))).toEqual(new Set([0xffffff]))
})

import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openPictureDisplay } from '../pictures/picture-display.ts'
import { SharedPicture } from '../pictures/shared-picture.ts'
import { stretchPicture } from './stretch-picture.ts'

test('a picture that shrinks to a third keeps each line of one pixel', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const pictures = await openPictureDisplay(display)
  const [from, to] = [
    { width: 20, height: 300 },
    { width: 6, height: 90 },
  ]
  const [source, target] = [await SharedPicture.fit(pictures, from), await SharedPicture.fit(pictures, to)]
  for (let y = 5; y < from.height; y += 10) source.pixels.fill(0xffffff, y * from.width, (y + 1) * from.width)
  source.write()
  stretchPicture(pictures, source.id, from, target.id, to)
  await target.read()
  const rows = Array.from({ length: to.height }, (_, y) => target.pixels[y * to.width]! & 0xff)
  const brightest = Array.from({ length: 30 }, (_, line) => Math.max(...rows.slice(3 * line, 3 * line + 3)))
  expect(Math.min(...brightest)).toBeGreaterThan(40)
})

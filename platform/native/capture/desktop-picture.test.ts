import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openPictureDisplay } from '../pictures/picture-display.ts'
import { DesktopPicture } from './desktop-picture.ts'

test('a picture that was begun before the user stopped sharing shows nothing of it', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const pictures = await openPictureDisplay(display)
  const { client, root } = pictures.x
  const window = client.AllocID()
  client.CreateWindow(window, root, 0, 0, 300, 200, 0, 0, 0, 0, { backgroundPixel: 0xff0000 })
  client.MapWindow(window)
  const picture = new DesktopPicture(pictures, { windows: [window], attachedWindows: [] }, () => {})
  const countPlaces = async () => (await picture.take()).places.length
  await expect.poll(countPlaces).toBe(1)
  const count = countPlaces()
  picture.show({ windows: [], attachedWindows: [] })
  expect(await count).toBe(0)
})

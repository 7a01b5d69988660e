import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { expect, onTestFinished, test } from 'vitest'
import { openPictureDisplay, settled } from './picture-display.ts'
import { SharedPicture } from './shared-picture.ts'

test('a new picture waits behind earlier requests while the X server is busy, so that each reply reaches its caller', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const [busy, pictures] = await Promise.all([XDisplay.open(display), openPictureDisplay(display)])
  onTestFinished(() => [busy, pictures.x].forEach(({ client }) => client.terminate()))
  busy.client.GrabServer()
  await settled(busy)
  const { x } = pictures
  const { client, root } = x
  const replies: Promise<number[]>[] = []
  while (client.stream.writableLength === 0) {
    const index = replies.length
    x.setNumbers(root, 'WM_HINTS', 'CARDINAL', [index])
    replies.push(x.numbers(root, 'WM_HINTS'))
  }
  const size = { width: 8, height: 8 }
  const created = [SharedPicture.fit(pictures, size), SharedPicture.fit(pictures, size)]
  const last = x.numbers(root, 'WM_HINTS')
  busy.client.UngrabServer()
  expect(await Promise.all([...replies, last])).toEqual([...replies.map((_, index) => [index]), [replies.length - 1]])
  for (const picture of await Promise.all(created)) await picture.read()
})

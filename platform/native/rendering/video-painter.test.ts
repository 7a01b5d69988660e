import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { ask, XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { expect, onTestFinished, test } from 'vitest'
import { drawVideoFrame } from '../capture/draw-video-frame.ts'
import { PicturePacker } from '../capture/picture-packer.ts'
import type { PixelPicture } from '../pictures/exact-picture.ts'
import { createVideoFrame } from '../pictures/video-frame.ts'
import { VideoPainter } from './video-painter.ts'

test('a picture without loss that comes after the video of a later one is not shown', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const { client, root } = await XDisplay.open(display)
  onTestFinished(() => client.terminate())
  const host = client.AllocID()
  client.CreateWindow(host, root, 0, 0, 300, 200, 0, 0, 0, 0, {})
  const [width, height] = [640, 64]
  const pictureAt = (takenAt: number): PixelPicture => ({
    ...{ width, height, pixels: new Uint32Array(width * height).fill(takenAt), takenAt },
    places: [{ id: 7, x: 0, y: 32, width: 300, height: 32 }],
  })
  let tell: (hosts: readonly number[]) => void
  const painter = new VideoPainter(display, {
    onPainted: (hosts) => tell(hosts),
    onExactPicture: () => undefined,
    onLost: () => undefined,
  })
  onTestFinished(() => painter.end())
  const insets = { top: 0, left: 0, bottom: 0, right: 0 }
  await ask((answer) => client.GetGeometry(host, answer))
  painter.show([{ host, remoteId: 7, insets, color: 0, isPaused: false }])

  const shownIn: unknown[] = []
  const packer = new PicturePacker()
  for (const [way, takenAt] of [
    ['exact', 1],
    ['video', 3],
    ['exact', 2],
    ['exact', 3],
  ] as const) {
    const shown = new Promise((resolve) => (tell = resolve))
    const picture = pictureAt(takenAt)
    if (way === 'video') painter.paint(drawVideoFrame(picture, createVideoFrame(0, 0)))
    else painter.paintExactly(packer.pack(picture)!.buffer)
    shownIn.push(await shown)
  }
  expect(shownIn).toEqual([[host], [host], [], [host]])
})

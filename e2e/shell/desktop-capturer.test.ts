import { BrowserWindow, desktopCapturer } from '@orvelle/shell/electron.ts'
import { expect, test } from 'vitest'
import { startShell } from '../fixtures/shell/start-shell.ts'

await startShell()

async function openWindow(colour: string, title: string): Promise<BrowserWindow> {
  const window = new BrowserWindow({ x: 100, y: 100, width: 600, height: 300, frame: false, title })
  await window.loadURL(`http://orvelle.localhost/colour.html?colour=${colour}`)
  return window
}

test('displays and windows have thumbnails of the requested size, covered windows too', async () => {
  const [red, blue] = [await openWindow('red', 'Red'), await openWindow('blue', 'Blue')]
  const middleOf = async (type: 'screen' | 'window', id?: string) => {
    const sources = await desktopCapturer.getSources({ types: [type], thumbnailSize: { width: 200, height: 200 } })
    const { thumbnail } = sources.find((source) => !id || source.id === id)!
    const { width, height } = thumbnail.getSize()
    const at = ((height >> 1) * width + (width >> 2)) * 4
    return [width, height, ...thumbnail.bitmap.pixels.subarray(at, at + 3)]
  }

  await expect.poll(() => middleOf('window', blue.getMediaSourceId())).toEqual([200, 100, 0, 0, 255])
  await expect.poll(() => middleOf('window', red.getMediaSourceId())).toEqual([200, 100, 255, 0, 0])
  expect((await middleOf('screen')).slice(0, 2)).toEqual([200, 113])
  for (const window of [red, blue]) window.destroy()
})

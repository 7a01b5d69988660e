import type { Size, SourcesOptions } from 'electron'
import { runtime } from '../engine/runtime.ts'
import { screen } from '../screen/screen.ts'
import { ask } from '../x11/x-display.ts'
import type { NativeImage } from './native-image.ts'
import { thumbnail } from './thumbnail.ts'

export interface DesktopCapturerSource {
  /** "screen:" or "window:", the id of the display or X window, and ":0". */
  id: string
  name: string
  display_id: string
  thumbnail: NativeImage
}

export const desktopCapturer = {
  /** Returns the displays, then the windows from front to back, each with a thumbnail. */
  async getSources({
    types,
    thumbnailSize = { width: 150, height: 150 },
  }: Pick<SourcesOptions, 'types' | 'thumbnailSize'>): Promise<DesktopCapturerSource[]> {
    return [
      ...(types.includes('screen') ? await displaySources(thumbnailSize) : []),
      ...(types.includes('window') ? await windowSources(thumbnailSize) : []),
    ]
  },
}

function displaySources(limits: Size): Promise<DesktopCapturerSource[]> {
  const { x } = runtime()
  const displays = screen.getAllDisplays()
  return Promise.all(
    displays.map(async ({ id, bounds }, i) => ({
      id: `screen:${id}:0`,
      name: displays.length > 1 ? `Screen ${i + 1}` : 'Entire screen',
      display_id: String(id),
      thumbnail: await thumbnail(x, x.root, bounds, limits),
    })),
  )
}

async function windowSources(limits: Size): Promise<DesktopCapturerSource[]> {
  const { x } = runtime()
  const windows = await x.numbers(x.root, '_NET_CLIENT_LIST_STACKING')
  const sources = await Promise.all(
    windows.reverse().map(async (window) => {
      const size = await ask<Size>((answer) => x.client.GetGeometry(window, answer)).catch(() => undefined)
      const title = await x.property(window, '_NET_WM_NAME')
      const name = (title.length ? title : await x.property(window, 'WM_NAME')).toString()
      if (!size || !name) return undefined
      const picture = await thumbnail(x, window, { x: 0, y: 0, width: size.width, height: size.height }, limits)
      return { id: `window:${window}:0`, name, display_id: '', thumbnail: picture }
    }),
  )
  return sources.filter((source) => source !== undefined)
}

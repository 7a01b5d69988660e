import { writeFile } from 'node:fs/promises'
import path from 'node:path'
import { app, Menu, Tray } from '@orvelle/shell/electron.ts'
import { NativeImage } from '@orvelle/shell/images/native-image.ts'
import { ask, XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { expect, test, vi } from 'vitest'
import { startPanel } from '../fixtures/shell/start-panel.ts'
import { startShell } from '../fixtures/shell/start-shell.ts'

const { x, hands } = await startShell()
const yellow = path.join(app.getPath('userData'), 'yellow.png')
const pixel = new NativeImage({ width: 1, height: 1, pixels: Uint8Array.of(255, 200, 0, 255) })
await writeFile(yellow, await pixel.toPNG())

/** Returns blue, green and red at a point of the screen, as hexadecimal digits. */
async function colourAt(...place: [x: number, y: number]): Promise<string> {
  const { data } = await ask<{ data: Buffer }>((answer) =>
    x.client.GetImage(2, x.root, ...place, 1, 1, 0xffffff, answer),
  )
  return data.toString('hex', 0, 3)
}

test('an icon waits for a tray, emits clicks, has a menu, and moves to a restarted panel', async () => {
  const tray = new Tray(yellow)
  expect(tray.isWaiting()).toBe(true)

  const firstPanel = await XDisplay.open(process.env.DISPLAY!)
  await startPanel(firstPanel, 100, 100)
  await expect.poll(() => colourAt(120, 115)).toBe('00c8ff')
  expect(await colourAt(102, 115)).toBe('ff0000') // The panel shows beside the icon.

  const onClick = vi.fn()
  tray.on('click', onClick)
  await hands.click(120, 115)
  await expect.poll(() => onClick).toHaveBeenCalledOnce()

  const chosen = new Promise<void>((resolve) => {
    tray.setContextMenu(Menu.buildFromTemplate([{ label: 'Help', click: () => resolve() }]))
  })
  await hands.opening(() => void hands.click(120, 115, 3))
  await hands.press('Down', 'Enter')
  await chosen

  firstPanel.client.terminate()
  await expect.poll(() => colourAt(120, 115)).not.toBe('00c8ff')
  await startPanel(await XDisplay.open(process.env.DISPLAY!), 100, 300)
  await expect.poll(() => colourAt(120, 315)).toBe('00c8ff')
})

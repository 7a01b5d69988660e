import { execFileSync } from 'node:child_process'
import { startVirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { XDisplay } from '@orvelle/shell/x11/x-display.ts'
import { expect, onTestFinished, test } from 'vitest'
import { WindowList } from '../windows/window-list.ts'
import { DisplayBorder } from './display-border.ts'

test('each border lies on its own display, and the window manager makes no room for it', async () => {
  const { display, stop } = await startVirtualDisplay()
  onTestFinished(stop)
  const x = await XDisplay.open(display)
  const areas = [0, 800].map((left) => ({ x: left, y: 0, width: 800, height: 900 }))
  for (const area of areas) {
    execFileSync('xrandr', ['-d', display, '--setmonitor', `at${area.x}`, `800/200x900/200+${area.x}+0`, 'none'])
    new DisplayBorder(x, area, 0xff0000)
  }
  const list = new WindowList(x)
  const shown = async () => (await list.read()).filter(({ isVisible }) => isVisible).map(({ bounds }) => bounds)
  await expect.poll(shown).toEqual(areas.toReversed())
  expect(await x.numbers(x.root, '_NET_CLIENT_LIST_STACKING')).toEqual([])
})

import { execFileSync, spawn } from 'node:child_process'
import { startVirtualDisplay, type VirtualDisplay } from '@orvelle/shell/virtual-display.ts'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { NativeDesktop } from './native-desktop.ts'

let screen: VirtualDisplay
let desktop: NativeDesktop
beforeAll(async () => {
  screen = await startVirtualDisplay()
  desktop = await NativeDesktop.open(screen.display)
})
afterAll(async () => {
  desktop.close()
  await screen.stop()
})

const run = (program: string, ...words: string[]) =>
  execFileSync(program, words, { env: { ...process.env, DISPLAY: screen.display }, encoding: 'utf8' })

async function openWindow(title: string): Promise<number> {
  spawn('xterm', ['-display', screen.display, '-title', title])
  return vi.waitFor(() => Number(run('xdotool', 'search', '--onlyvisible', '--name', title)), 60_000)
}
const stack = () => run('xprop', '-root', '_NET_CLIENT_LIST_STACKING').match(/0x\w+/g)?.map(Number)

test("other programs' windows are raised, moved and minimized", async () => {
  const first = await openWindow('first')
  const second = await openWindow('second')
  await expect.poll(() => stack()).toEqual([first, second])
  desktop.bringWindowToTop('', first)
  await expect.poll(() => stack()).toEqual([second, first])
  desktop.moveWindowWithWid('', first, 300, 200, 640, 400)
  await expect.poll(() => run('xwininfo', '-id', `${first}`)).toMatch(/upper-left X: {2}30\d/)
  desktop.minimizeWindowWithWid(first)
  await expect.poll(() => run('xprop', '-id', `${first}`, '_NET_WM_STATE')).toContain('HIDDEN')
})

test('the scale follows the settings of the desktop', async () => {
  expect(desktop.getDisplayScaleFactorForWindow(1)).toBe(100)
  const listener = vi.fn()
  const monitor = desktop.startDisplayScaleMonitor(listener)
  const setResources = (text: string) =>
    run('xprop', '-root', '-f', 'RESOURCE_MANAGER', '8s', '-set', 'RESOURCE_MANAGER', text)
  setResources('Xft.dpi:\t144\n')
  await expect.poll(() => listener).toHaveBeenLastCalledWith(undefined, undefined, true)
  expect(desktop.getDisplayScaleFactorForDisplayId(1)).toBe(150)
  setResources('Xft.dpi:\t144\nother: 1\n')
  await expect.poll(() => listener).toHaveBeenLastCalledWith(undefined, undefined, false)
  monitor.stopDisplayScaleMonitor()
})

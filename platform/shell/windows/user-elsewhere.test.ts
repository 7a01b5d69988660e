import { execFileSync } from 'node:child_process'
import { setTimeout as sleep } from 'node:timers/promises'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { startVirtualDisplay } from '../virtual-display.ts'
import { XDisplay } from '../x11/x-display.ts'
import { watchFocus } from './focus.ts'
import { expectAnswer, isUserElsewhere, onActiveWindow, onOwnWindow, onOwnWindowGone } from './user-elsewhere.ts'
import { settingsOf } from './window-settings.ts'
import { XWindow } from './x-window.ts'

const screen = await startVirtualDisplay()
afterAll(() => screen.stop())
const x = await XDisplay.open(screen.display)
await watchFocus(x)

const active = async () => (await x.numbers(x.root, '_NET_ACTIVE_WINDOW'))[0]

function newWindow(): number {
  const id = x.client.AllocID()
  x.client.CreateWindow(id, x.root, 0, 0, 50, 50)
  return id
}

function ownWindow(): XWindow {
  const window = new XWindow(x, newWindow())
  window.introduce(settingsOf({ width: 50, height: 50 }, { x: 0, y: 0, width: 500, height: 500 }))
  return window
}

function show(window: XWindow): XWindow {
  window.map()
  window.activate()
  return window
}

test('the program that the user has turned to keeps the keyboard, and what they ask of the application gets it', async () => {
  const first = show(ownWindow())
  await expect.poll(active).toBe(first.id)
  const program = newWindow()
  x.client.MapWindow(program)
  x.tellWindowManager(program, '_NET_ACTIVE_WINDOW', [2, 0, 0])
  await expect.poll(active).toBe(program)

  const second = show(ownWindow())
  const demand = x.atom('_NET_WM_STATE_DEMANDS_ATTENTION')
  await expect.poll(() => x.numbers(second.id, '_NET_WM_STATE')).toContain(demand)
  first.activate()
  await expect.poll(() => x.numbers(first.id, '_NET_WM_STATE')).toContain(demand)
  expect(await active()).toBe(program)

  expectAnswer()
  second.activate()
  await expect.poll(active).toBe(second.id)
  // The next window of the application may follow, although another program has had the keyboard in between.
  first.withdraw()
  second.withdraw()
  await expect.poll(active).toBe(program)
  const third = show(ownWindow())
  await expect.poll(active).toBe(third.id)
})

test('a window of the application that has closed is no other program, while the window manager still names it', async () => {
  const window = show(ownWindow())
  await expect.poll(active).toBe(window.id)
  window.end()
  x.setNumbers(x.root, '_NET_ACTIVE_WINDOW', 'WINDOW', [window.id])
  for (let trip = 0; trip < 2; trip++) await active() // The application has read it by then.
  expect(isUserElsewhere()).toBe(false)
  x.client.DestroyWindow(window.id)
})

test('the next window may follow one that was hidden before the busy application heard that it had the keyboard', () => {
  const [window, program] = [newWindow(), newWindow()]
  onOwnWindow(window)
  onOwnWindowGone(window)
  onActiveWindow(window)
  onActiveWindow(program)
  expect(isUserElsewhere()).toBe(false)
})

test('in a Wayland session, where most programs have no X window, the one in use keeps the keyboard as well', async () => {
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  onTestFinished(() => void vi.unstubAllEnvs())
  const first = show(ownWindow())
  await expect.poll(active).toBe(first.id)
  x.setNumbers(x.root, '_NET_ACTIVE_WINDOW', 'WINDOW', [0]) // As the window manager does then.
  await expect.poll(isUserElsewhere).toBe(true)
  const second = show(ownWindow())
  await expect.poll(() => x.numbers(second.id, '_NET_WM_STATE')).toContain(x.atom('_NET_WM_STATE_DEMANDS_ATTENTION'))
})

test('a window that is raised before a busy window manager shows it gets no time of use, for which it would be focused', async () => {
  const supported = await x.numbers(x.root, '_NET_SUPPORTED')
  x.setNumbers(x.root, '_NET_SUPPORTED', 'ATOM', [x.atom('_NET_WM_STATE_ABOVE')]) // As xfwm4 and Marco.
  const windowManager = Number(execFileSync('pgrep', ['-P', String(process.pid), '-x', 'openbox']))
  const window = ownWindow()
  const timeOfUse = async () => (await x.numbers(window.id, '_NET_WM_USER_TIME'))[0]
  process.kill(windowManager, 'SIGSTOP')
  window.map()
  window.raise()
  await sleep(500)
  const early = await timeOfUse()
  process.kill(windowManager, 'SIGCONT')
  expect(early).toBe(0)
  await expect.poll(timeOfUse).not.toBe(0)
  x.setNumbers(x.root, '_NET_SUPPORTED', 'ATOM', supported)
})

// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import Titlebar from './Titlebar.vue'

const system = vi.hoisted(() => ({ isWindows: true }))
const ownWindow = vi.hoisted(() => ({ minimize: vi.fn(), toggleMaximize: vi.fn() }))
vi.mock('@orvelle/lib-ipc/process/platform.ts', () => ({ platform: { isWindows: () => system.isWindows } }))
vi.mock('@orvelle/lib-ipc/contracts/reflexive-window-client.ts', () => ({
  ReflexiveWindowClient: class {
    minimize = ownWindow.minimize
    toggleMaximize = ownWindow.toggleMaximize
  },
}))

const controlsOf = (bar: ReturnType<typeof mount>) =>
  bar.findAll('button').map((button) => button.attributes('aria-label'))

test.each([
  { isWindows: true, controls: ['Minimize', 'Close'] },
  { isWindows: false, controls: ['Close', 'Minimize', 'Maximize'] },
])('each control acts and reports once (Windows: $isWindows)', async ({ isWindows, controls }) => {
  system.isWindows = isWindows
  const bar = mount(Titlebar, { props: { showMinimize: true, showMaximize: true } })
  expect(controlsOf(bar)).toEqual(controls)

  for (const button of bar.findAll('button')) await button.trigger('click')
  expect(ownWindow.minimize).toHaveBeenCalledTimes(1)
  expect(ownWindow.toggleMaximize).toHaveBeenCalledTimes(isWindows ? 0 : 1)
  expect(bar.emitted('closeClicked')).toEqual([[expect.any(MouseEvent)]])
  expect(bar.emitted('minimizeClicked')).toHaveLength(1)
  expect(bar.emitted('maximizeClicked') ?? []).toHaveLength(isWindows ? 0 : 1)
  ownWindow.minimize.mockClear()
  ownWindow.toggleMaximize.mockClear()
})

test('on macOS the circles have their colours while the window has the focus', async () => {
  system.isWindows = false
  const bar = mount(Titlebar)
  const isFocused = () => bar.get('.controls').classes('focused')
  const states = [isFocused()]
  for (const event of ['focus', 'blur']) {
    window.dispatchEvent(new Event(event))
    await bar.vm.$nextTick()
    states.push(isFocused())
  }
  expect(states).toEqual([false, true, false])
})

test.each([true, false])('Escape closes the window: %s', (closesOnEscape) => {
  const bar = mount(Titlebar, { props: { closesOnEscape } })
  for (const key of ['Enter', 'Escape']) window.dispatchEvent(new KeyboardEvent('keydown', { key }))
  expect(bar.emitted('closeClicked') ?? []).toHaveLength(closesOnEscape ? 1 : 0)
})

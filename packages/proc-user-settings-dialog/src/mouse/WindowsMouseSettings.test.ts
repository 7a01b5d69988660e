// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import { resetServices, services } from '../testing/fake-clients.ts'
import WindowsMouseSettings from './WindowsMouseSettings.vue'

vi.mock('../clients.ts', () => import('../testing/fake-clients.ts'))
beforeEach(resetServices)

test('the device is stored and sent only when it is changed', async () => {
  const tab = mount(WindowsMouseSettings)
  expect(localStorage.length).toBe(0)
  await tab.findAll('input')[1]!.setValue()
  expect(services.setPreferredPointerDevice.mock.calls).toEqual([['touchpad']])
  expect(mount(WindowsMouseSettings).get(':checked ~ label').text()).toBe('Use touchpad')
})

test('a test counts down and ends after eleven seconds', async () => {
  const button = mount(WindowsMouseSettings).get('.test')
  await button.trigger('click')
  const labelAfter = (ms: number) => vi.advanceTimersByTimeAsync(ms).then(() => button.text())
  expect(await labelAfter(999)).toBe('Test remote control cursor')
  expect(await labelAfter(1)).toBe('Normal mouse cursor in 9 seconds')
  expect(await labelAfter(8000)).toBe('Normal mouse cursor in 1 second')
  expect(await labelAfter(1999)).toBe('Normal mouse cursor in 0 seconds')
  expect(services.sharingStopped).not.toHaveBeenCalled()
  expect(await labelAfter(1)).toBe('Test remote control cursor')
  expect(services.sharingStopped).toHaveBeenCalledOnce()
})

test.each(['button', 'tab', 'window'] as const)('a test that is ended by the %s is stopped once', async (first) => {
  const tab = mount(WindowsMouseSettings)
  const ends = {
    button: () => tab.get('.test').trigger('click'),
    tab: () => tab.unmount(),
    window: () => window.dispatchEvent(new Event('pagehide')),
  }
  await ends.button()
  await ends[first]()
  expect(services.sharingStopped).toHaveBeenCalledOnce()

  ends.window()
  await vi.runAllTimersAsync()
  expect(services.sharingStarted).toHaveBeenCalledOnce()
  expect(services.sharingStopped).toHaveBeenCalledOnce()
})

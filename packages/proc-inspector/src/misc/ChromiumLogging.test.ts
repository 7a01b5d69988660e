// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import ChromiumLogging from './ChromiumLogging.vue'

const stored = { enabled: false, logLevel: 2, vmodule: 'media=1' }
let effects: unknown[]
vi.mock('@orvelle/lib-ipc/rpc/create-proxy.ts', () => ({
  createProxy: () => ({
    readChromiumLoggingConfig: async () => stored,
    saveChromiumLoggingConfig: async (config: unknown) => effects.push(config),
    quitAndRelaunch: async () => effects.push('restart'),
  }),
}))
vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })

let form: ReturnType<typeof mount>
beforeEach(async () => {
  effects = []
  form = mount(ChromiumLogging)
  await flushPromises()
})

test('saves three seconds after the last change, and ignores a level below 1', async () => {
  const level = form.get('[type=number]')
  await level.setValue('0')
  await level.setValue('')
  await vi.advanceTimersByTimeAsync(3000)
  await level.setValue('3')
  await vi.advanceTimersByTimeAsync(2000)
  await form.get('[type=checkbox]').trigger('click')
  await vi.advanceTimersByTimeAsync(2999)
  expect(effects).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(effects).toEqual([{ enabled: true, logLevel: 3, vmodule: 'media=1' }])
})

test('"Restart now" saves first', async () => {
  for (const button of form.findAll('button')) await button.trigger('click')
  await vi.advanceTimersByTimeAsync(3000)
  expect(effects).toEqual([{ enabled: true, logLevel: 1, vmodule: '*/webrtc/*=-2' }, 'restart'])
})

// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import VideoServers from './VideoServers.vue'

const setOverrides = vi.fn()
vi.mock('@orvelle/lib-ipc/contracts/firebase-config.ts', () => ({
  firebaseConfigClient: () => ({
    getVideoServers: async () => [{ id: 'north', urls: ['first.example', 'second.example'] }],
    setOverrides,
    getConfigOverrides: async () => setOverrides.mock.lastCall?.[0] ?? {},
  }),
}))

test('a chosen server overrides with its first address, and "Default" keeps the override', async () => {
  const errorHandler = vi.fn()
  const section = mount(VideoServers, { global: { config: { errorHandler } } })
  const list = section.get('select')
  await flushPromises()
  await list.setValue('north')
  await list.setValue('default')
  await flushPromises()
  expect(setOverrides.mock.calls).toEqual([[{ videoServerUrl: 'first.example' }]])
  expect(section.get('li').text()).toBe('first.example')
  expect(errorHandler.mock.calls[0]?.[0]).toEqual(new Error('No server selected'))
})

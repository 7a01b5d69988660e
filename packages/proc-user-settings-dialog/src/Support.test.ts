// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import Support from './Support.vue'
import { holdAnswer, resetServices, services } from './testing/fake-clients.ts'

vi.mock('./clients.ts', () => import('./testing/fake-clients.ts'))
vi.mock('@orvelle/lib-ipc/settings/installation.ts', () => ({
  installation: () => ({ settings: { logIntakeToken: 'pub', logIntakeSite: 'a.example' } }),
}))
beforeEach(resetServices)

test('the logs can be sent again after every failure, and only once otherwise', async () => {
  const button = mount(Support).findAll('button').at(-1)!
  const click = () => button.trigger('click').then(flushPromises)
  services.getUserProfile.mockResolvedValueOnce(null).mockRejectedValueOnce(new Error('timeout'))
  await click()
  await click()
  const titles = services.showErrorBox.mock.calls.map(([{ title }]) => title)
  expect(titles).toEqual(["No user found, we're unable to send logs.", 'We are unable to send logs.'])
  expect(button.text()).toBe('Send Logs')

  const upload = holdAnswer('sendLogsFromLogFiles')
  await click()
  await click()
  expect(button.text()).toBe('Sending...')
  upload.resolve(12)
  await flushPromises()
  await click()
  expect(button.text()).toBe('Sent')
  expect(services.sendLogsFromLogFiles.mock.calls).toEqual([[{ uid: 'ann', manualTrigger: true }]])
})

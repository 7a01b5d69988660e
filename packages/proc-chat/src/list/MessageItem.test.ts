// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { useIdentity } from '../stores/identity.ts'
import { message } from '../testing/samples.ts'
import MessageItem from './MessageItem.vue'

vi.mock('../clients.ts', () => ({}))

test('an unsaved edit is still there when the list draws the message again', async () => {
  Element.prototype.scrollIntoView = vi.fn()
  const pinia = createPinia()
  useIdentity(pinia).deviceId = 'device'
  const draw = () =>
    mount(MessageItem, { props: { message: message('a', { senderDeviceId: 'device' }) }, global: { plugins: [pinia] } })
  const item = draw()
  await item.get('[aria-label="Edit message"]').trigger('click')
  await item.get('textarea').setValue('half a sen')
  item.unmount()
  expect(draw().get('textarea').element.value).toBe('half a sen')
})

// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, test, vi } from 'vitest'
import TextInput from './TextInput.vue'

let clipboard = ''
vi.mock('@orvelle/lib-ipc/rpc/create-proxy.ts', () => ({
  createProxy: () => ({ getClipboardText: () => Promise.resolve(clipboard) }),
}))
beforeEach(() => (clipboard = ''))

test.each([
  { error: undefined, looksWrong: false, shown: 'E-mail' },
  { error: '', looksWrong: false, shown: 'E-mail' },
  { error: true, looksWrong: true, shown: 'E-mail' },
  { error: 'Too short', looksWrong: true, shown: 'Too short' },
])('shows "$shown" above the field while its error is $error', ({ error, looksWrong, shown }) => {
  const input = mount(TextInput, { props: { label: 'E-mail', error } })
  expect(input.classes('error')).toBe(looksWrong)
  expect(input.get('.labels').text()).toBe(shown)
})

test('emits each event of the field once, with the whole value', async () => {
  const heard: unknown[][] = []
  const hear = (name: string) => (text?: string) => heard.push([name, text])
  const input = mount(TextInput, {
    attachTo: document.body,
    props: {
      onInput: hear('input'),
      onChange: hear('change'),
      onFocus: hear('focus'),
      onBlur: hear('blur'),
      onEnter: hear('enter'),
    },
  })
  const field = input.get('input')
  input.vm.focus()
  await field.setValue('Ada')
  await field.trigger('keydown', { key: 'Enter' })
  await field.trigger('keyup', { key: 'Enter' })
  field.element.blur()
  expect(heard).toEqual([
    ['focus', ''],
    ['input', 'Ada'],
    ['change', 'Ada'],
    ['enter', undefined],
    ['blur', 'Ada'],
  ])
  input.unmount()
})

test('reveals a password and hides it again', async () => {
  const input = mount(TextInput, { props: { type: 'password' } })
  for (const type of ['password', 'text', 'password']) {
    expect(input.get('input').element.type).toBe(type)
    await input.get('.show-password-toggle').trigger('click')
  }
})

test.each([
  { text: '', isDisabled: true },
  { text: 'Ada', isDisabled: false },
])('offers to paste "$text" at the pointer', async ({ text, isDisabled }) => {
  clipboard = text
  const input = mount(TextInput)
  await input.get('input').trigger('contextmenu', { clientX: 40, clientY: 30 })
  await flushPromises()
  const menu = input.get('.context-menu')
  expect(menu.attributes('style')).toBe('top: 30px; left: 40px; width: 54px;')
  expect(menu.get('.context-menu-item').classes('dis')).toBe(isDisabled)
})

// @vitest-environment jsdom
import '../testing/fakes.ts'
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import DeviceButton, { type ChoiceGroup } from './DeviceButton.vue'

test('the list marks the device in use and, without one, nothing: its settings could not be chosen', async () => {
  vi.stubGlobal('matchMedia', () => new EventTarget())
  const listing = (...ids: string[]) => {
    const groups: [ChoiceGroup] = [{ label: 'Cameras', choices: ids.map((value) => ({ value, text: value })) }]
    return { groups, selected: ids.at(-1) }
  }
  const button = mount(DeviceButton, {
    props: { label: 'Turn on camera', shortcut: 'ToggleVideo', settingsText: 'Camera settings', ...listing() },
  })
  const list = button.get('select').element
  expect(list.selectedIndex).toBe(-1)
  await button.setProps(listing('one', 'two'))
  expect(list.value).toBe('two')
  await button.setProps(listing())
  expect(list.selectedIndex).toBe(-1)
})

// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import DevicePicker from './DevicePicker.vue'
import LabeledDropDown from './LabeledDropDown.vue'

test.each([
  { name: 'keeps a first selection', steps: ['b', 'c'], shown: 'b' },
  { name: 'takes a late selection once', steps: ['', 'b', 'c'], shown: 'b' },
  { name: 'keeps the choice made before a selection arrives', steps: ['', 'choose a', 'b'], shown: 'a' },
  { name: 'shows no entry for an unknown selection', steps: ['x'], shown: '' },
])('$name', async ({ steps: [selection, ...steps], shown }) => {
  const list = mount(LabeledDropDown, { props: { values: ['a', 'b', 'c'], selection } })
  for (const step of steps) {
    if (step.startsWith('choose ')) await list.get('select').setValue(step.slice('choose '.length))
    else await list.setProps({ selection: step })
  }
  expect(list.get('select').element.value).toBe(shown)
})

test('a picker reports the first device with the chosen label, and none for an unknown one', async () => {
  const complain = vi.spyOn(console, 'error').mockReturnValue()
  const devices = [
    { label: 'Headset', deviceId: '1' },
    { label: 'Desk', deviceId: '2' },
    { label: 'Desk', deviceId: '3' },
  ]
  const picker = mount(DevicePicker<(typeof devices)[number]>, { props: { devices } })
  await picker.get('select').setValue('Desk')
  picker.getComponent(LabeledDropDown).vm.$emit('input', 'gone')
  expect(picker.emitted('input')).toEqual([[devices[1]]])
  expect(complain).toHaveBeenCalledWith('Unable to find device for selected label', 'gone')
})

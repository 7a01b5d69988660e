// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import { defineComponent, h, ref } from 'vue'
import LabeledRadioButton from './LabeledRadioButton.vue'

test('selecting one button of a group deselects the other', async () => {
  const pointer = ref<string | null | undefined>('mouse')
  const choices: unknown[] = []
  const choose = (value?: string | null) => choices.push((pointer.value = value))
  const button = (toggledValue: string) =>
    h(
      LabeledRadioButton<string>,
      { value: pointer.value ?? undefined, toggledValue, onInput: choose },
      () => toggledValue,
    )
  const page = mount(
    defineComponent(() => () => [button('mouse'), button('touchpad')]),
    { attachTo: document.body },
  )
  const [mouse, touchpad] = page.findAll('input')

  await page.findAll('label')[1]!.trigger('click')
  await touchpad!.trigger('click')
  expect(choices).toEqual(['touchpad'])
  expect([mouse!.element.checked, touchpad!.element.checked]).toEqual([false, true])
  page.unmount()
})

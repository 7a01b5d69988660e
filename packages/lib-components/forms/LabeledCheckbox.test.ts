// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import LabeledCheckbox from './LabeledCheckbox.vue'

test.each(['.labeled-checkbox', '.label', 'input'])('reports one change for a click on %s', async (place) => {
  const checkbox = mount(LabeledCheckbox, {
    attachTo: document.body,
    props: { value: true },
    slots: { default: 'Join' },
  })
  await checkbox.get(place).trigger('click')
  expect(checkbox.emitted('input')).toEqual([[false]])
  // The parent hasn't accepted the change, so the native checkbox must not change either.
  expect(checkbox.get('input').element.checked).toBe(true)
  checkbox.unmount()
})

test('is numbered within the page, and reports clicks even while disabled', async () => {
  const first = mount(LabeledCheckbox, { props: { disabled: true } })
  const second = mount(LabeledCheckbox)
  const numberOf = (id = '') => Number(id.replace('labeled_checkbox_', ''))
  expect(numberOf(second.attributes('id'))).toBe(numberOf(first.attributes('id')) + 1)

  await first.get('.label').trigger('click')
  expect(first.emitted('input')).toEqual([[true]])
})

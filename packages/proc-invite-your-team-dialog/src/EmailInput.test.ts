// @vitest-environment jsdom
import { flushPromises, mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import EmailInput from './EmailInput.vue'

test('validates after the first blur with text in the field, and then at every change', async () => {
  const input = mount(EmailInput, {
    props: { value: '', name: 'Teammate', inputId: 'teammate', onInput: (value: string) => input.setProps({ value }) },
  })
  const field = input.get('input')
  const judgements: (string | undefined)[] = []
  const note = async () => {
    await flushPromises()
    judgements.push(input.find('[role=img]').exists() ? input.get('[role=img]').attributes('aria-label') : undefined)
  }
  const steps = ['', 'blur', 'ann@', 'blur', 'ann@example.com', 'ann@example.com ', '', 'bob', 'blur']
  for (const step of steps) {
    if (step === 'blur') await field.trigger('blur')
    else await field.setValue(step)
    await note()
  }
  await input.setProps({ value: '' }) // The address has its invitation.
  await note()
  const [good, bad] = ['Valid address', 'Not a valid address']
  expect(judgements).toEqual([undefined, undefined, undefined, bad, good, bad, undefined, bad, bad, undefined])
})

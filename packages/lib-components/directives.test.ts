// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import { directives } from './directives.ts'

test('a hidden element keeps its style, and hovering tells of the element but not of its children', async () => {
  const onHover = vi.fn()
  const page = mount(
    {
      props: ['isVisible'],
      setup: () => ({ onHover }),
      template: '<p v-visible="isVisible" v-hover="onHover"><b /></p>',
    },
    { props: { isVisible: false }, global: { plugins: [directives] } },
  )
  await page.setProps({ isVisible: true })
  expect(page.element.style.visibility).toBe('hidden')

  for (const event of ['mouseenter', 'mouseleave']) page.element.dispatchEvent(new MouseEvent(event))
  page.get('b').element.dispatchEvent(new MouseEvent('mouseenter'))
  expect(onHover.mock.calls).toEqual([[page.element], [null]])
})

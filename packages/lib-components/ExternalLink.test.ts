// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test, vi } from 'vitest'
import ExternalLink from './ExternalLink.vue'
import { openExternal } from './window/open-external.ts'

vi.mock('./window/open-external.ts')

test.each(['click', 'keydown.enter'])('a link opens and says so by %s', async (event) => {
  const link = mount(ExternalLink, { props: { href: 'https://example.com' } })
  await link.trigger(event)
  expect(openExternal).toHaveBeenLastCalledWith('https://example.com')
  expect(link.emitted('open')).toHaveLength(1)
})

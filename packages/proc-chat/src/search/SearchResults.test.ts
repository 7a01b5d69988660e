// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { range } from 'es-toolkit'
import { createPinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import { message } from '../testing/samples.ts'
import SearchResults from './SearchResults.vue'

vi.mock('../clients.ts', () => ({}))

test('of thousands of results only a page is drawn, and another when the user scrolls', async () => {
  const results = range(5000).map((id) => ({ message: message(`${id}`), matchType: 'content' as const, matches: [] }))
  const panel = mount(SearchResults, { props: { results }, global: { plugins: [createPinia()] } })
  const list = panel.get('.search-side-panel-content')
  expect(list.element.childElementCount).toBe(100)
  await list.trigger('scroll')
  expect(list.element.childElementCount).toBe(200)
})

// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { createPinia } from 'pinia'
import { expect, test, vi } from 'vitest'
import MarkupToolbar from './MarkupToolbar.vue'

vi.mock('../clients.ts', () => ({}))

test('a double click on a button counts as one click', async () => {
  const toolbar = mount(MarkupToolbar, { global: { plugins: [createPinia()] } })
  for (const detail of [1, 2]) await toolbar.get('#emojiButton').trigger('click', { detail })
  expect(toolbar.emitted('toggleEmojiPicker')).toHaveLength(1)
})

// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import Markdown from './Markdown.vue'

test('keeps headings and drops scripts, styles and forms', () => {
  const text = '# News\n<style>*{display:none}</style><form><input></form><p style="top:0" onclick="x()">Hi</p>'
  const { innerHTML } = mount(Markdown, { props: { text } }).get('article').element
  expect(innerHTML).toBe('<h1>News</h1>\n<p>Hi</p>')
})

test.each([
  ['https://example.com/a', true],
  ['mailto:ann@example.com', true],
  ['//host/share/a.exe', false],
  ['../a.exe', false],
  ['ftp://example.com/a.exe', false],
])('a click inside a link to %s never navigates; it is passed on: %s', (address, isOpened) => {
  const notes = mount(Markdown, { props: { text: `[**more**](${address})` } })
  const click = new MouseEvent('click', { bubbles: true, cancelable: true })
  notes.get('strong').element.dispatchEvent(click)
  expect(click.defaultPrevented).toBe(true)
  expect(notes.emitted('linkClicked')).toEqual(isOpened ? [[address]] : undefined)
})

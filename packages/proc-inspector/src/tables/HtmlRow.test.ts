// @vitest-environment jsdom
import { mount } from '@vue/test-utils'
import { expect, test } from 'vitest'
import HtmlRow from './HtmlRow.vue'

test('keeps the cells and their escaped text, and drops what could run', () => {
  const cells = '<td>List&#60;String&#62;</td><td onclick="run()"><script>run()</script>2</td>'
  expect(mount(HtmlRow, { props: { cells } }).get('tr').element.innerHTML).toBe('<td>List&lt;String&gt;</td><td>2</td>')
})

// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { stripHtml } from './strip-html.ts'

test.each([
  ['R&D', 'R&D'],
  ['x&y@example.org', 'x&y@example.org'],
  ['a < b', 'a < b'],
  ['&lt;b&gt;', '&lt;b&gt;'],
  ['  spaced  ', '  spaced  '],
  ['<b>hi</b> you', 'hi you'],
  ['<img src=x onerror=alert(1)>me', 'me'],
  ['<<b>script>x<</b>/script>', ''],
])('%s', (text, stripped) => {
  expect(stripHtml(text)).toBe(stripped)
})

import { expect, test } from 'vitest'
import { formatMessage } from './format-message.ts'
import { formatFileSize, parseDuration } from './labels.ts'

const item = (indentPx: number, text: string) => `<li style="margin-left: ${indentPx}px">${text}</li>`

test.each([
  ['<b>hi</b> <0>', '&#60;b&#62;hi&#60;/b&#62; &#60;0&#62;<br>'],
  ['**bold** and *it*, `**x**`', '<strong>bold</strong> and <em>it</em>, <code>**x**</code><br>'],
  ['a\n\nb\n\n\nc', 'a<br>b<br><br>c<br>'],
  ['- a\n   - b\n-c', `<ul>${item(0, 'a')}${item(20, 'b')}</ul>-c<br>`],
  ['```\n- build\n\n*www.a.org*\n```', '<pre><code>- build\n\n*www.a.org*\n</code></pre>'],
  ['[*www.a.org*](https://a.org/*x*`y`")', '<a href="https://a.org/*x*`y`&#34;"><em>www.a.org</em></a><br>'],
  ['[x](javascript:run)', '<a>x</a><br>'],
  [
    'b.org (www.a.org/?a&b)',
    'b.org (<a class="auto-link" href="http://www.a.org/?a&#38;b">www.a.org/?a&#38;b</a>)<br>',
  ],
])('the message %j', (text, html) => expect(formatMessage(text)).toBe(html))

test.each(['[](', '[', '*', '`', '```x', 'www.a.', 'http://', ' '])(
  'a long run of %j is formatted in time',
  (piece) => {
    const start = performance.now()
    formatMessage(piece.repeat(60_000 / piece.length))
    expect(performance.now() - start).toBeLessThan(2000)
  },
)

test.each([
  ['**a** `*b* :smile:` :smile: :nope:', '<strong>a</strong> <code>*b* :smile:</code> 😄 :nope:<br>'],
  ['a\n\n  - b', `a<br><br><ul>${item(20, 'b')}</ul>`],
])('the preview of %j', (text, html) => expect(formatMessage(text, true)).toBe(html))

test('sizes and durations', () => {
  const sizes = [0, 1023, 1536, 1_048_576, 2 ** 41].map(formatFileSize)
  expect(sizes).toEqual(['0 Bytes', '1023 Bytes', '1.5 KB', '1 MB', '2048 GB'])
  expect(['1:05', 'x:07', 'abc'].map((text) => parseDuration(text))).toEqual([65, 7, 0])
})

import { expect, test } from 'vitest'
import { withDefaultHandler } from './with-default-handler.ts'

const others = '[Added Associations]\nx-scheme-handler/ov=other.desktop\n'

test.each([
  ['into an empty list', '', 'a.desktop', '[Default Applications]\nx-scheme-handler/ov=a.desktop\n'],
  ['behind other sections', others, 'a.desktop', `${others}[Default Applications]\nx-scheme-handler/ov=a.desktop\n`],
  [
    'in place of another',
    `[Default Applications]\ntext/html=b\nx-scheme-handler/ov=c\n${others}`,
    'a.desktop',
    `[Default Applications]\ntext/html=b\nx-scheme-handler/ov=a.desktop\n${others}`,
  ],
  [
    'out of the list',
    `[Default Applications]\nx-scheme-handler/ov=a\ntext/html=b\n${others}`,
    undefined,
    `[Default Applications]\ntext/html=b\n${others}`,
  ],
  ['out of a list without it', others, undefined, others],
])('writes a default application %s', (_, before, entry, after) => {
  expect(withDefaultHandler(before, 'x-scheme-handler/ov', entry)).toBe(after)
})

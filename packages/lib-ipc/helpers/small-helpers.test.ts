import { expect, test } from 'vitest'
import { parseMediaSourceId } from './parse-media-source-id.ts'
import { formatShortcut, shortcuts } from './shortcuts.ts'

test('shortcuts are formatted with the key names of the platform', () => {
  expect(formatShortcut(shortcuts.ToggleMic, true, false)).toBe(' (CTRL + SHIFT + M)')
  expect(formatShortcut(shortcuts.OpenSettings, false, false)).toBe('(CTRL + ,)')
  expect(formatShortcut(shortcuts.ToggleMic, true, true)).toBe(' (⌘⇧M)')
})

test.each([
  ['window:4711:0', 4711],
  ['screen:0:0', -1],
  ['', -1],
])('the window number in "%s" is %i', (id, number) => {
  expect(parseMediaSourceId(id)).toBe(number)
})

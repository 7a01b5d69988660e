import { expect, test } from 'vitest'
import { formatShortcut, shortcuts } from './shortcuts.ts'

test('shortcuts are formatted with the key names of the platform', () => {
  expect(formatShortcut(shortcuts.ToggleMic, true, false)).toBe(' (CTRL + SHIFT + M)')
  expect(formatShortcut(shortcuts.OpenSettings, false, false)).toBe('(CTRL + ,)')
  expect(formatShortcut(shortcuts.ToggleMic, true, true)).toBe(' (⌘⇧M)')
})

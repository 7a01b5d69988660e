import { expect, test } from 'vitest'
import { latinKey } from './latin-key.ts'

test.each([
  ['м', 'KeyV', 'v'],
  ['М', 'KeyV', 'V'],
  ['é', 'KeyW', 'é'], // on a French keyboard made for the language
  ['ж', 'Semicolon', ';'],
  ['Х', 'BracketLeft', '{'],
  ['む', 'Backslash', 'む'],
  ['{', 'KeyV', 'v'], // on an Arabic keyboard
  ["'", 'KeyW', 'w'], // on a Hebrew keyboard
  ['ि', 'KeyF', 'f'], // on a Hindi keyboard
  ['v', 'Period', 'v'], // on a Dvorak keyboard
  ["'", 'KeyQ', "'"],
  ['`', 'Backquote', '`'],
  ['Enter', 'NumpadEnter', 'Enter'],
])('the key %s at %s is taken for %s', (key, code, name) => {
  expect(latinKey({ key, code, shiftKey: /[{"\p{Lu}]/u.test(key) })).toBe(name)
})

import { expect, test } from 'vitest'
import { acceleratorLabel, matchesAccelerator } from './accelerator.ts'

/** Parses a key press written as modifiers, key and code: "C-S M KeyM". */
function press(text: string) {
  const [held, key, code] = text.split(' ') as [string, string, string]
  const isHeld = (sign: string) => held.includes(sign)
  return { key, code, ctrlKey: isHeld('C'), shiftKey: isHeld('S'), altKey: isHeld('A'), metaKey: isHeld('M') }
}

test.each([
  ['CommandOrControl+Shift+M', 'C-S M KeyM', true],
  ['CommandOrControl+Shift+M', 'C m KeyM', false],
  ['CommandOrControl+M', 'C-S M KeyM', false],
  ['CommandOrControl+M', 'C-A m KeyM', false],
  ['CommandOrControl+Shift+M', 'C-S Ь KeyM', true],
  ['Ctrl+Y', 'C z KeyY', false], // German keyboard
  ['CommandOrControl+Shift+M', 'C-S ? KeyM', false], // French keyboard
  ['CommandOrControl+Shift+D', 'C-S ] KeyD', true], // Arabic keyboard
  ['CommandOrControl+,', 'C , Comma', true],
  ['CommandOrControl+,', 'C б Comma', true],
  ['CommandOrControl+Plus', 'C-S + Equal', true],
  ['CommandOrControl+Plus', 'C + NumpadAdd', true],
  ['CommandOrControl+=', 'C = Equal', true],
  ['CommandOrControl+=', 'C-S + Equal', false],
  ['CommandOrControl+-', 'C - Minus', true],
  ['CommandOrControl+^', 'C-S ^ Digit6', true],
  ['Ctrl+Shift+1', 'C-S ! Digit1', true],
  ['F11', '- F11 F11', true],
  ['F11', 'S F11 F11', false],
  ['Alt+Left', 'A ArrowLeft ArrowLeft', true],
])('%s and the press %s', (accelerator, text, matches) => {
  expect(matchesAccelerator(accelerator, press(text))).toBe(matches)
})

test('menus show accelerators as keyboards name their keys', () => {
  const shown = ['CommandOrControl+Shift+M', 'CommandOrControl+Plus', 'Alt+Left', 'F5'].map(acceleratorLabel)

  expect(shown).toEqual(['Ctrl+Shift+M', 'Ctrl++', 'Alt+Left', 'F5'])
})

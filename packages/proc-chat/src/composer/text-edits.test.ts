import { expect, test } from 'vitest'
import {
  continueList,
  type Draft,
  type Edit,
  indentLine,
  insertBullets,
  insertEmoji,
  insertMarkup,
  outdentLine,
  removeBullet,
} from './text-edits.ts'

/** "|" is the caret, two of them enclose the selection, and "¶" at the end says that the list has ended. */
function edited(shown: string, edit: (draft: Draft) => Edit | undefined): string | undefined {
  const [before = '', ...rest] = shown.split('|')
  const end = before.length + (rest.length > 1 ? rest[0]!.length : 0)
  const text = before + rest.join('')
  const result = edit({ text, start: before.length, end })
  if (!result) return undefined
  const edited = text.slice(0, result.from) + result.insertion + text.slice(result.to)
  const cuts = [...new Set([result.start, result.end])]
  const pieces = [0, ...cuts].map((cut, index) => edited.slice(cut, cuts[index]))
  return pieces.join('|') + (result.endsList ? '¶' : '')
}

test.each<[string, (draft: Draft) => Edit | undefined, string | undefined]>([
  ['a |', (draft) => insertMarkup(draft, 'bold'), 'a **|bold text|**'],
  ['|x| y', (draft) => insertMarkup(draft, 'codeblock'), '```\nx\n```| y'],
  ['|a\nb|', insertBullets, '• a\n• b|'],
  ['a :smi| b', (draft) => insertEmoji(draft, '😄'), 'a 😄| b'],
  ['a :|', (draft) => insertEmoji(draft, '😄'), 'a :😄|'],
  ['a :100|', (draft) => insertEmoji(draft, '💯'), 'a 💯|'],
  ['at 12:30pm|', (draft) => insertEmoji(draft, '😄'), 'at 12:30pm😄|'],
  ['  • item|', continueList, '  • item\n  • |'],
  ['• a\n  • |', continueList, '• a\n|¶'],
  ['a\n- it|em', indentLine, 'a\n  - it|em'],
  ['plain|', indentLine, 'plain|'],
  [' | - item', outdentLine, '|- item'],
  ['- item|', outdentLine, '- item|'],
  ['• |a', removeBullet, '|a¶'],
  ['    • |', removeBullet, '  • |'],
  ['• a|', removeBullet, undefined],
])('%j', (before, edit, after) => expect(edited(before, edit)).toBe(after))

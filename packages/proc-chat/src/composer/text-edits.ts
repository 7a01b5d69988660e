import { trailingShortcode } from '../emoji/shortcodes.ts'

/** The composer's text with its selection. */
export interface Draft {
  text: string
  start: number
  end: number
}

/** `insertion` takes the place of the text between `from` and `to`. Then the selection goes from `start` to `end`. */
export interface Edit {
  from: number
  to: number
  insertion: string
  start: number
  end: number
  endsList?: true
}

const markups = {
  bold: ['**', 'bold text', '**'],
  italic: ['*', 'italic text', '*'],
  code: ['`', 'code', '`'],
  codeblock: ['```\n', 'code block', '\n```'],
} as const
export type Markup = keyof typeof markups

export const selectedText = ({ text, start, end }: Draft): string => text.slice(start, end)

/** Leaves the caret after the insertion, unless the caller names another place. */
function replace(from: number, to: number, insertion: string, caret = from + insertion.length): Edit {
  return { from, to, insertion, start: caret, end: caret }
}

export const replaceSelection = ({ start, end }: Draft, insertion: string): Edit => replace(start, end, insertion)

/** Wraps the selection; without one it inserts a sample and selects that. */
export function insertMarkup(draft: Draft, markup: Markup): Edit {
  const [opening, sample, closing] = markups[markup]
  const selected = selectedText(draft)
  const inserted = replaceSelection(draft, opening + (selected || sample) + closing)
  const start = draft.start + opening.length
  return selected ? inserted : { ...inserted, start, end: start + sample.length }
}

export const insertBullets = (draft: Draft): Edit => replaceSelection(draft, selectedText(draft).replace(/^/gm, '• '))

/** The emoji takes the place of a shortcode right before the caret. */
export function insertEmoji({ text, start }: Draft, emoji: string): Edit {
  return replace(trailingShortcode(text.slice(0, start))?.start ?? start, start, emoji)
}

/** The caret's line; `indent` is undefined unless it is a bullet line. */
function caretLine({ text, start: caret }: Draft) {
  const start = text.slice(0, caret).lastIndexOf('\n') + 1
  const [content = ''] = text.slice(start).split('\n', 1)
  return { start, content, indent: /^(\s*)[•*-]\s/.exec(content)?.[1]?.length }
}

export function continueList(draft: Draft): Edit {
  const { start, content, indent = 0 } = caretLine(draft)
  if (/^\s*[•*-]\s*$/.test(content)) return { ...replace(start, start + content.length, ''), endsList: true }
  return replace(draft.start, draft.start, `\n${'  '.repeat(Math.floor(indent / 2))}• `)
}

export function indentLine(draft: Draft): Edit {
  const { start, indent } = caretLine(draft)
  if (indent === undefined) return noEdit(draft)
  return replace(start, start, '  ', draft.start + 2)
}

export function outdentLine(draft: Draft): Edit {
  const { start, indent = 0 } = caretLine(draft)
  if (indent < 2) return noEdit(draft)
  return replace(start, start + 2, '', Math.max(start, draft.start - 2))
}

/** Backspace right after a bullet. Returns undefined anywhere else, where the key deletes as usual. */
export function removeBullet(draft: Draft): Edit | undefined {
  const { start, indent } = caretLine(draft)
  if (indent === undefined || draft.start !== start + indent + 2 || draft.end !== draft.start) return undefined
  if (indent >= 2) return outdentLine(draft)
  return { ...replace(start + indent, draft.end, ''), endsList: true }
}

const noEdit = ({ start, end }: Draft): Edit => ({ ...replace(start, start, ''), end })

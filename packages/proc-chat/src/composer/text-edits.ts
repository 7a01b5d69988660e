import { trailingShortcode } from '../emoji/shortcodes.ts'

/** The composer's text with its selection. */
export interface Draft {
  text: string
  start: number
  end: number
}

/** What a key in bullet-list mode makes of the draft. */
export type ListEdit = Draft & { endsList?: true }

const markups = {
  bold: ['**', 'bold text', '**'],
  italic: ['*', 'italic text', '*'],
  code: ['`', 'code', '`'],
  codeblock: ['```\n', 'code block', '\n```'],
} as const
export type Markup = keyof typeof markups

export const selectedText = ({ text, start, end }: Draft): string => text.slice(start, end)

/** Leaves the caret after the insertion. */
export function replaceSelection({ text, start, end }: Draft, insertion: string): Draft {
  const caret = start + insertion.length
  return { text: text.slice(0, start) + insertion + text.slice(end), start: caret, end: caret }
}

/** Wraps the selection; without one it inserts a sample and selects that. */
export function insertMarkup(draft: Draft, markup: Markup): Draft {
  const [opening, sample, closing] = markups[markup]
  const selected = selectedText(draft)
  const inserted = replaceSelection(draft, opening + (selected || sample) + closing)
  const start = draft.start + opening.length
  return selected ? inserted : { ...inserted, start, end: start + sample.length }
}

export const insertBullets = (draft: Draft): Draft => replaceSelection(draft, selectedText(draft).replace(/^/gm, '• '))

/** The emoji takes the place of a shortcode right before the caret. */
export function insertEmoji({ text, start }: Draft, emoji: string): Draft {
  return replaceSelection({ text, start: trailingShortcode(text.slice(0, start))?.start ?? start, end: start }, emoji)
}

/** The caret's line; `indent` is undefined unless it is a bullet line. */
function caretLine({ text, start: caret }: Draft) {
  const start = text.slice(0, caret).lastIndexOf('\n') + 1
  const [content = ''] = text.slice(start).split('\n', 1)
  return { start, content, indent: /^(\s*)[•*-]\s/.exec(content)?.[1]?.length }
}

export function continueList(draft: Draft): ListEdit {
  const { start, content, indent = 0 } = caretLine(draft)
  if (/^\s*[•*-]\s*$/.test(content)) {
    return { ...replaceSelection({ text: draft.text, start, end: start + content.length }, ''), endsList: true }
  }
  return replaceSelection({ ...draft, end: draft.start }, `\n${'  '.repeat(Math.floor(indent / 2))}• `)
}

export function indentLine(draft: Draft): Draft {
  const { start, indent } = caretLine(draft)
  if (indent === undefined) return draft
  return withCaret(replaceSelection({ text: draft.text, start, end: start }, '  '), draft.start + 2)
}

export function outdentLine(draft: Draft): Draft {
  const { start, indent = 0 } = caretLine(draft)
  if (indent < 2) return draft
  return withCaret(replaceSelection({ text: draft.text, start, end: start + 2 }, ''), Math.max(start, draft.start - 2))
}

/** Backspace right after a bullet. Returns undefined anywhere else, where the key deletes as usual. */
export function removeBullet(draft: Draft): ListEdit | undefined {
  const { start, indent } = caretLine(draft)
  if (indent === undefined || draft.start !== start + indent + 2 || draft.end !== draft.start) return undefined
  if (indent >= 2) return outdentLine(draft)
  return { ...replaceSelection({ ...draft, start: start + indent }, ''), endsList: true }
}

const withCaret = ({ text }: Draft, caret: number): Draft => ({ text, start: caret, end: caret })

import { escapeHtml } from '@orvelle/lib-base/text.ts'
import { parseEmojiShortcodes } from '../emoji/shortcodes.ts'
import { findAddresses, linkTag, replaceLinks } from './links.ts'

const indentPerLevelPx = 20

/** The placeholder for a finished piece. A message can't forge it, since "<" is escaped first. */
const placeholder = /<(\d+)>/g

/**
 * The HTML of a message body. The text comes from peers: all markup in the result is our own. The composer's preview
 * also shows the emoji of shortcodes, and every empty line.
 */
export function formatMessage(text: string, isPreview = false): string {
  const pieces: { html: string; source: string }[] = []
  const setAside = (html: string, source: string) => `<${pieces.push({ html, source }) - 1}>`
  const restore = (html: string, form: 'html' | 'source'): string =>
    html.replace(placeholder, (_match, index: string) => restore(pieces[Number(index)]![form], form))

  // The URL is not displayed, so it gets back the characters that were taken for markers.
  const asTyped = (address: string) =>
    restore(address, 'source')
      .replace(/<\/?strong>/g, '**')
      .replace(/<\/?em>/g, '*')
  const link = (label: string, address: string) => setAside(`${linkTag(asTyped(address))}${label}</a>`, '')

  const withoutCode = escapeHtml(text)
    .replace(/```([^]*?)```/g, (source, code: string) => setAside(codeBlock(code), source))
    .replace(/`(.*?)`/g, (source, code: string) => setAside(`<code>${code}</code>`, source))
  const linked = withEmphasis(isPreview ? parseEmojiShortcodes(withoutCode) : withoutCode)
    .replace(/.+/g, (line) => replaceLinks(line, link))
    .replace(/<[^>]*>|[^\s<]+/g, (token) => (token.startsWith('<') ? token : withAutoLinks(token)))
  const lines = withLines(linked)
  const html = restore(isPreview ? lines : lines.replaceAll('<br><br>', '<br>'), 'html')
  return html.replaceAll('</pre><br>', '</pre>') // A code block ends its line by itself.
}

function withAutoLinks(escapedWord: string): string {
  const word = escapedWord.replace(/&#(\d+);/g, (_match, code: string) => String.fromCharCode(Number(code)))
  let html = ''
  let done = 0
  for (const { start, end, href } of findAddresses(word)) {
    const label = escapeHtml(word.slice(start, end))
    html += `${escapeHtml(word.slice(done, start))}<a class="auto-link" href="${escapeHtml(href)}">${label}</a>`
    done = end
  }
  return html + escapeHtml(word.slice(done))
}

const withEmphasis = (text: string): string =>
  text.replace(/\*\*(.*?)\*\*/g, '<strong>$1</strong>').replace(/\*(.*?)\*/g, '<em>$1</em>')

/** The line break after the opening fence belongs to the fence. */
const codeBlock = (code: string): string => `<pre><code>${code.replace(/^\n/, '')}</code></pre>`

/** Consecutive bullet lines become one list, and every other line ends with a break. */
function withLines(html: string): string {
  const lines = html.split('\n').map((line) => {
    const [, indent, item] = /^(\s*)[•*-]\s(.+)$/.exec(line) ?? []
    if (indent === undefined) return `${line}<br>`
    return `<ul><li style="margin-left: ${Math.floor(indent.length / 2) * indentPerLevelPx}px">${item}</li></ul>`
  })
  return lines.join('').replaceAll('</ul><ul>', '')
}

import { escapeHtml } from '@orvelle/lib-base/text.ts'
import { findAddresses, linkTag, replaceLinks } from './links.ts'
import { codeBlock, withEmphasis, withLines, withoutBreakAfterBlocks } from './markup.ts'

/** The placeholder for a finished piece. A message can't forge it, since "<" is escaped first. */
const placeholder = /<(\d+)>/g

/** The HTML of a message body. The text comes from peers: all markup in the result is our own. */
export function formatMessage(text: string): string {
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
  const linked = withEmphasis(withoutCode)
    .replace(/.+/g, (line) => replaceLinks(line, link))
    .replace(/<[^>]*>|[^\s<]+/g, (token) => (token.startsWith('<') ? token : withAutoLinks(token)))
  return withoutBreakAfterBlocks(restore(withLines(linked).replaceAll('<br><br>', '<br>'), 'html'))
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

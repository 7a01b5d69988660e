import { parseEmojiShortcodes } from '../emoji/shortcodes.ts'
import { linkTag, replaceLinks } from './links.ts'
import { codeBlock, withEmphasis, withLines, withoutBreakAfterBlocks } from './markup.ts'

/** The tags that the rules below make, as they look after escaping. */
const admittedTag =
  /&lt;(\/?(?:strong|em|code|pre|ul)|\/li|li style="margin-left: \d+px"|\/a|br)&gt;|&lt;a href="([^"]*)"&gt;/g

/** The HTML of the composer's preview. It formats first, then escapes everything but the tags of its own rules. */
export function formatPreview(text: string): string {
  if (!text) return ''
  const formatted = withEmphasis(parseEmojiShortcodes(text))
    .replace(/```([^]*?)```/g, (_match, code: string) => codeBlock(code).replaceAll('\n', '<br>'))
    .replace(/`([^`]+)`/g, '<code>$1</code>')
    .replace(/.+/g, (line) => replaceLinks(line, link))
  return withoutBreakAfterBlocks(withLines(formatted))
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replace(admittedTag, (_match, tag: string | undefined, address: string) => (tag ? `<${tag}>` : linkTag(address)))
}

const link = (label: string, address: string) =>
  label && address ? `<a href="${address}">${label}</a>` : `[${label}](${address})`

// The rules that message bodies and the composer's preview share.

const indentPerLevelPx = 20

export const withEmphasis = (text: string): string =>
  text.replace(/\*\*(.*?)\*\*/g, '<strong>$1</strong>').replace(/\*(.*?)\*/g, '<em>$1</em>')

/** The line break after the opening fence belongs to the fence. */
export const codeBlock = (code: string): string => `<pre><code>${code.replace(/^\n/, '')}</code></pre>`

/** Consecutive bullet lines become one list, and every other line ends with a break. */
export function withLines(html: string): string {
  const lines = html.split('\n').map((line) => {
    const [, indent, item] = /^(\s*)[•*-]\s(.+)$/.exec(line) ?? []
    if (indent === undefined) return `${line}<br>`
    return `<ul><li style="margin-left: ${Math.floor(indent.length / 2) * indentPerLevelPx}px">${item}</li></ul>`
  })
  return lines.join('').replaceAll('</ul><ul>', '')
}

/** A code block ends its line by itself. */
export const withoutBreakAfterBlocks = (html: string): string => html.replaceAll('</pre><br>', '</pre>')

import { type Match, splitAtMatches } from './find-matches.ts'

export function textNodesOf(node: Node): Text[] {
  return node instanceof Text ? [node] : [...node.childNodes].flatMap(textNodesOf)
}

/** Works on a text node, so a mark can't cut into markup. */
export function markMatches(node: Text, matches: Match[]): void {
  if (matches.length === 0) return
  const mark = (textContent: string) =>
    Object.assign(document.createElement('mark'), { className: 'search-highlight', textContent })
  node.replaceWith(...splitAtMatches(node.data, matches).map((piece, index) => (index % 2 ? mark(piece) : piece)))
}

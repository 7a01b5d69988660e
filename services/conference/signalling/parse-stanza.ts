import { type Element, parse } from 'ltx'

const plainName = /^[A-Za-z_][\w.-]*$/

/**
 * Reads what a member sent. The parser is lenient, and one malformed element passed on would end the connections of
 * all the others, so only plain names come in.
 */
export function parseStanza(text: string): Element | undefined {
  try {
    const stanza = parse(text) as Element | null
    return stanza && isPlain(stanza) ? stanza : undefined
  } catch {
    return undefined // no XML; the caller ends the connection
  }
}

const isPlain = ({ name, attrs, children }: Element): boolean =>
  plainName.test(name) &&
  Object.keys(attrs).every((key) => plainName.test(key) || key === 'xml:lang') &&
  children.every((child) => typeof child === 'string' || isPlain(child as Element))

/** XML has no way to write these characters; a text that was pasted into a chat can hold them. */
// eslint-disable-next-line no-control-regex
const unwritable = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g

export const writeStanza = (stanza: Element): string => stanza.toString().replace(unwritable, '')

import { type Element, parse } from 'ltx'

const stanzaNames = ['open', 'close', 'auth', 'iq', 'message', 'presence']
const plainName = /^[A-Za-z_][\w.-]*$/
const depthLimit = 32

/**
 * Reads what a member sent. The parser is lenient, and one malformed element passed on would end the connections of
 * all the others, so only plain names come in.
 */
export function parseStanza(text: string): Element | undefined {
  try {
    const stanza = parse(text) as Element | null
    return stanza && stanzaNames.includes(stanza.name) && isPlain(stanza) ? stanza : undefined
  } catch {
    return undefined // no XML; the caller ends the connection
  }
}

const isPlain = ({ name, attrs, children }: Element, depth = 1): boolean =>
  depth <= depthLimit &&
  plainName.test(name) &&
  Object.keys(attrs).every((key) => plainName.test(key) || key === 'xml:lang') &&
  children.every((child) => typeof child === 'string' || isPlain(child as Element, depth + 1))

/** XML has no way to write these characters; a text that was pasted into a chat can hold them. */
// eslint-disable-next-line no-control-regex
const unwritable = /[\0-\x08\x0b\x0c\x0e-\x1f\ufffe\uffff]/g

export const writeStanza = (stanza: Element): string => stanza.toString().replace(unwritable, '')

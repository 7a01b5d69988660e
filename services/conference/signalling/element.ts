import { Element } from 'ltx'

export const namespaces = {
  framing: 'urn:ietf:params:xml:ns:xmpp-framing',
  stream: 'http://etherx.jabber.org/streams',
  login: 'urn:ietf:params:xml:ns:xmpp-sasl',
  bind: 'urn:ietf:params:xml:ns:xmpp-bind',
  client: 'jabber:client',
  errors: 'urn:ietf:params:xml:ns:xmpp-stanzas',
  information: 'http://jabber.org/protocol/disco#info',
  ping: 'urn:xmpp:ping',
  delay: 'urn:xmpp:delay',
  legacyDelay: 'jabber:x:delay',
  room: 'http://jabber.org/protocol/muc',
  roomUser: 'http://jabber.org/protocol/muc#user',
  roomAdmin: 'http://jabber.org/protocol/muc#admin',
  author: 'urn:xmpp:occupant-id:0',
  focus: 'http://jitsi.org/protocol/focus',
  jingle: 'urn:xmpp:jingle:1',
} as const

type Child = Element | string | undefined | false

/** Creates an XML element. Undefined attributes and children are left out. */
export function element(name: string, attributes: Record<string, unknown> = {}, ...children: Child[]): Element {
  const made = new Element(name)
  for (const [key, value] of Object.entries(attributes)) if (value !== undefined) made.attrs[key] = String(value)
  for (const child of children) {
    if (typeof child === 'string') made.t(child)
    else if (child) made.cnode(child)
  }
  return made
}

/** Elements that are written once, however many members get them. */
class WrittenElements extends Element {
  readonly #xml: string

  constructor(elements: Element[]) {
    super('')
    this.#xml = elements.join('')
  }

  override write(writer: (xml: string) => void): void {
    writer(this.#xml)
  }
}

export const written = (...elements: Element[]): Element => new WrittenElements(elements)

/** The success response to a request. */
export const resultOf = (request: Element, ...children: Child[]): Element =>
  element('iq', { type: 'result', id: request.attrs.id, from: request.attrs.to }, ...children)

/** The error response to a stanza, with one of XMPP's error conditions. */
export const refusalOf = (stanza: Element, condition: string, type = 'cancel'): Element =>
  element(
    stanza.name,
    { type: 'error', id: stanza.attrs.id, from: stanza.attrs.to },
    element('error', { type }, element(condition, { xmlns: namespaces.errors })),
  )

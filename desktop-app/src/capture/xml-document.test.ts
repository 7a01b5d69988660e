// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { XmlDocument, XmlParser } from './xml-document.ts'

const stream = 'http://etherx.jabber.org/streams'

/** Everything that the client library can read in a tree. */
function contentOf(node: Node | XmlDocument): unknown {
  const element = node as Element
  return {
    type: node.nodeType,
    name: node.nodeName,
    value: node.nodeValue,
    namespace: element.namespaceURI,
    attributes: Array.from(element.attributes ?? [], ({ name, value }) => [name, value]),
    content: Array.from(node.childNodes as ArrayLike<Node>, contentOf),
  }
}

test.each([
  `<message xmlns="jabber:client" from='a"b'><body>1 &lt; 2 &amp;&#x41;\r\n</body><x xmlns="jabber:x:delay"/></message>`,
  `<s:error xmlns:s="${stream}"><conflict s:code="1">a<![CDATA[<b> &amp;]]>c</conflict></s:error>`,
  `<open a="x\ty" xml:lang="en"><é/></open>\n`,
])('reads %j as a browser does', (text) => {
  expect(contentOf(new XmlParser().parseFromString(text))).toEqual(
    contentOf(new DOMParser().parseFromString(text, 'text/xml')),
  )
})

test.each([
  '',
  'text',
  '<a>',
  '<a><b></a></b>',
  '<a/><b/>',
  '<a>&unknown;</a>',
  '<a>1 & 2</a>',
  '<a b="1" b="2"/>',
  '<a b="<"/>',
  '<x:a/>',
  '<a>&#0;</a>',
  '<a><!DOCTYPE a [<!ENTITY x "y">]>&x;</a>',
])('refuses %j as a browser does', (text) => {
  for (const parser of [new XmlParser(), new DOMParser()]) {
    expect(parser.parseFromString(text, 'text/xml').documentElement?.nodeName).toBe('parsererror')
  }
})

test('finds elements by name and namespace, however deep they lie', () => {
  const depth = 20_000
  const text = `${'<a xmlns="">'.repeat(depth)}<s:error xmlns:s="${stream}">lost</s:error>${'</a>'.repeat(depth)}`
  const document = new XmlParser().parseFromString(text)
  expect(document.getElementsByTagNameNS(stream, 'error')).toEqual(document.getElementsByTagName('s:error'))
  expect(document.querySelector('a')?.textContent).toBe('lost')
})

test('builds a stanza from a copy of another, which stays as it is', () => {
  const generator = new XmlDocument().implementation.createDocument('jabber:client', 'strophe')
  const original = new XmlParser().parseFromString('<a n="1">x<b/></a>').documentElement!
  const copy = generator.importNode(original)
  copy.children[0]!.remove()
  copy.appendChild(generator.createElement('c')).setAttribute('n', 2)
  expect(copy.children.map(({ nodeName, attributes }) => [nodeName, attributes.getNamedItem('n')?.value])).toEqual([
    ['c', '2'],
  ])
  expect(original.children).toHaveLength(1)
})

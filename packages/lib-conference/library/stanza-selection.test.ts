// @vitest-environment jsdom
import { expect, test } from 'vitest'
import select from './stanza-selection.ts'

const { documentElement: stanza } = new DOMParser().parseFromString(
  `<iq><error code="1"><gone/><text>Left</text></error>
    <jingle><content name="audio"><source id="1"/><source/></content><content name="video"/></jingle>
    <query><x xmlns="jabber:x:data"><field var="muc#room"><value>a</value></field></x><content name="last"/></query></iq>`,
  'text/xml',
)

test.each([
  ['content', ['audio', 'video', 'last']],
  ['>content', []],
  ['>jingle>content', ['audio', 'video']],
  ['jingle content[name="video"]', ['video']],
  ['iq>query>content', ['last']], // The root of the search counts, too.
  ["content[name='audio'][id='1']", []],
])('%s', (selector, names) => {
  expect(
    select(stanza)
      .find(selector)
      .map((_index, element) => element.getAttribute('name'))
      .get(),
  ).toEqual(names)
})

test('reads the first match, or nothing', () => {
  const found = select(stanza)
  expect(found.find('error :first').prop('tagName')).toBe('gone')
  expect(found.find('>error').attr('code')).toBe('1')
  expect(found.find('>[code="1"]>text').text()).toBe('Left')
  expect(found.find('>query>x[xmlns="jabber:x:data"]>field[var="muc#room"]>value').text()).toBe('a')
  expect([select(undefined).attr('code'), select(null).text(), found.find('none').length]).toEqual([undefined, '', 0])
})

test('goes through matches until told to stop, and leaves out missing values', () => {
  const contents = select(stanza).find('content')
  const seen: string[] = []
  contents.each((index, element) => seen.push(element.getAttribute('name')!) && index < 1)
  expect(seen).toEqual(['audio', 'video'])
  expect(Array.from(contents.has('>source'))).toEqual([contents[0]])
  const ids = contents.find('>source').map(function () {
    return select(this).attr('id')
  })
  expect(ids.get()).toEqual(['1'])
})

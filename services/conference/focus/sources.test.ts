import { type Element, parse } from 'ltx'
import { expect, test } from 'vitest'
import { areNegotiable, parseSources } from './sources.ts'

const source = (ssrc: number, msid = `s ${ssrc}`) =>
  `<source ssrc="${ssrc}"><parameter name="msid" value="${msid}"/></source>`
const group = (semantics: string, ...ssrcs: number[]) =>
  `<ssrc-group semantics="${semantics}">${ssrcs.map((ssrc) => source(ssrc)).join('')}</ssrc-group>`
const announce = (video: string, audio = '') => {
  const contents = Object.entries({ audio, video }).map(
    ([name, sources]) => `<content name="${name}"><description>${sources}</description></content>`,
  )
  return parseSources(parse(`<jingle>${contents.join('')}</jingle>`) as Element, 'eve')
}
const four = [1, 2, 3, 4].map((ssrc) => source(ssrc)).join('')

// Chromium or the client library fails on each that is refused here, and the call of whoever gets it ends.
test.each([
  ['a repeated video', source(1, 's t') + source(2, 's t') + group('FID', 1, 2), true],
  ['one in two sizes', four + group('SIM', 1, 2) + group('FID', 1, 3) + group('FID', 2, 4), true],
  ['a nonsensical name, which is left out', source(1, 'a b c') + source(2, 'a b c'), true],
  ['a group with a missing stream', source(1) + group('FID', 1, 2), false],
  ['a stream that repeats itself', source(1) + group('FID', 1, 1), false],
  ['two repeats of one stream', four + group('FID', 1, 2) + group('FID', 1, 3), false],
  ['two sizes of which one is repeated', four + group('SIM', 1, 2) + group('FID', 1, 3), false],
  ['another kind of group', four + group('FID x', 1, 2), false],
  ['two tracks of one name', source(1, 's t') + source(2, 's t'), false],
  ["the name of another member's track", source(1, 'ann camera'), false],
])('%s', (_what, video, isFine) => {
  expect(areNegotiable(announce(video), announce(source(9, 'ann camera')))).toBe(isFine)
})

test('one number for a voice and a video', () => {
  expect(areNegotiable(announce(source(1), source(1)), [])).toBe(false)
})

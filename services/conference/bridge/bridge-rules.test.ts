import { expect, test } from 'vitest'
import { nextLimit, senderLimits } from './bandwidth.ts'
import { chooseVideos } from './choose-videos.ts'
import { ContinuousNumbers } from './packet-numbers.ts'
import { parseReceiverConstraints } from './receiver-constraints.ts'
import { missingPackets, readRtcp } from './rtcp.ts'
import { speakerAmong } from './speakers.ts'

test.each([
  ['everything without a wish', {}, ['a', 'b', 'c']],
  ['the first speakers', { lastN: 2 }, ['a', 'b']],
  ['nothing', { lastN: 0 }, []],
  ['chosen members first', { lastN: 2, selectedEndpoints: ['c'] }, ['c', 'a']],
  ['a chosen source first', { lastN: 1, onStageSources: ['b-v0'], selectedSources: ['c-v0'] }, ['b']],
  [
    'only what has a height',
    { defaultConstraints: { maxHeight: 0 }, constraints: { 'b-v0': { maxHeight: 180 } } },
    ['b'],
  ],
  ['all but one', { constraints: { a: { maxHeight: 0 } } }, ['b', 'c']],
  [
    'everything after nonsense',
    { lastN: 'x', selectedSources: 5, constraints: null, defaultConstraints: 7 },
    ['a', 'b', 'c'],
  ],
])('a receiver gets %s', (_what, message, owners) => {
  const videos = ['a', 'b', 'c'].map((owner) => ({ owner, source: `${owner}-v0` }))
  const chosen = chooseVideos(videos, parseReceiverConstraints(message))
  expect([...chosen.keys()]).toEqual(owners.map((owner) => `${owner}-v0`))
})

test('the weakest receiver decides how much a sender may send, down to what is of use', () => {
  const limits = senderLimits([
    { limit: Infinity, owners: ['a', 'b', 'c'] },
    { limit: 2_000_000, owners: ['a', 'b'] },
    { limit: 400_000, owners: ['b'] },
    { limit: 10_000, owners: ['d'] },
  ])
  expect(Object.fromEntries(limits)).toEqual({ a: 1_000_000, b: 400_000, d: 150_000 })
})

test('a receiver that loses packets is sent less until it loses none', () => {
  expect(nextLimit(Infinity, 0.2, 1_000_000)).toBe(900_000)
  expect(nextLimit(900_000, 0.05, 900_000)).toBe(900_000)
  expect(nextLimit(900_000, 0, 900_000)).toBeGreaterThan(900_000)
})

test('a receiver counts no gap for the time when it was sent nothing, and is understood afterwards', () => {
  const numbers = new ContinuousNumbers()
  expect([65_534, 65_535, 65_536].map((number) => numbers.numberFor(number))).toEqual([65_534, 65_535, 65_536])
  numbers.pause()
  expect([70_000, 69_999, 70_001].map((number) => numbers.numberFor(number))).toEqual([65_537, undefined, 65_538])
  expect(numbers.originalOf(65_538 & 0xffff)).toBe(70_001 & 0xffff)
  expect(numbers.shortNumberOf(70_001 & 0xffff)).toBe(65_538 & 0xffff)
})

test('requests for lost packets are read as they are written, and broken ones are no harm', () => {
  const request = missingPackets(7, [5, 65_535])
  expect(readRtcp(request)).toEqual([{ kind: 'missing', ssrc: 7, numbers: [5, 65_535] }])
  for (let length = 0; length < request.length; length++) expect(readRtcp(request.subarray(0, length))).toEqual([])
})

test.each([
  ['the loudest begins', { a: 40, b: 60 }, undefined, 'b'],
  ['a little louder is not enough', { a: 55, b: 60 }, 'a', 'a'],
  ['clearly louder is', { a: 50, b: 60 }, 'a', 'b'],
  ['noise is no speech', { a: 0, b: 20 }, 'a', 'a'],
  ['whoever left is followed', { b: 40 }, 'a', 'b'],
])('%s', (_rule, loudness, current, speaker) => {
  expect(speakerAmong(new Map(Object.entries(loudness)), current)).toBe(speaker)
})

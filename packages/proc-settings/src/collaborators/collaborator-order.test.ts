import { expect, test } from 'vitest'
import { makeFriend } from '../testing/records.ts'
import { sortAcquaintances, sortFriends } from './collaborator-order.ts'

const people = [
  makeFriend('stale', { status: 'stale' }),
  makeFriend('offline', { status: 'offline' }),
  makeFriend('asked', { status: 'in-session', fav: { status: 'requested', requester: 'ann' } }),
  makeFriend('away', { status: 'not-available' }),
  makeFriend('busy', { status: 'in-session' }),
  makeFriend('nameless', { name: null }),
  makeFriend('adam'),
  makeFriend('Zoe'),
  makeFriend('recent', { lastMet: 5 }),
  makeFriend('asking', { fav: { status: 'requested', requester: 'asking' } }),
  makeFriend('met long ago', { fav: { status: 'not-requested' } }),
  makeFriend('met today', { status: 'offline', lastMet: 9, fav: { status: 'not-requested' } }),
]

test('friends are ordered by how easy they are to reach, and requests show no presence', () => {
  expect(sortFriends(people).map(({ uid, status }) => `${uid} ${status}`)).toEqual([
    'asking stale',
    'recent available',
    'Zoe available',
    'adam available',
    'nameless available',
    'busy in-session',
    'away not-available',
    'asked stale',
    'offline offline',
    'stale stale',
  ])
})

test('of those who are no friends, requests come first, then available people', () => {
  expect(sortAcquaintances(people).map(({ uid }) => uid)).toEqual(['asking', 'asked', 'met long ago', 'met today'])
})

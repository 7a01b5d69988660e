import { expect, test } from 'vitest'
import { makeRoom } from '../testing/records.ts'
import { sortOrvelles } from './room-order.ts'

test('the active room leads, then favourites, busy rooms and recent ones; equals keep their order', () => {
  const rooms = [
    makeRoom('old', { favoritedBy: ['bob'] }),
    makeRoom('as old'),
    makeRoom('new', { createdAt: '2026-02-01' }),
    makeRoom('used'),
    makeRoom('busy'),
    makeRoom('favourite', { favoritedBy: ['ann'] }),
    makeRoom('active'),
  ]
  const sorted = sortOrvelles(rooms, {
    uid: 'ann',
    activeOrvelle: 'active',
    presence: { busy: { users: [{ uid: 'bob', name: 'Bob' }] } },
    mostRecentOrvelles: { used: '2026-03-01', new: '2025-01-01', 'as old': 'no time' },
  })
  expect(sorted.map(({ id }) => id)).toEqual(['active', 'favourite', 'busy', 'used', 'new', 'old', 'as old'])
})

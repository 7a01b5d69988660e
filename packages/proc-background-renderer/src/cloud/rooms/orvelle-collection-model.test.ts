import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { OrvelleCollectionModel, type RoomEntry } from './orvelle-collection-model.ts'

const room = (id: string, hoursOld = 0) =>
  ({ id, name: id, createdAt: new Date(Date.now() - hoursOld * 3600_000).toISOString() }) as OrvelleRecord

let collection: OrvelleCollectionModel
/** The ids as listeners saw them, with placeholders in brackets. */
let shown: string[]
const idsOf = (entries: RoomEntry[]) =>
  entries.map((entry) => ('isPlaceholder' in entry ? `[${entry.id}]` : entry.id)).join(' ')

beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 6, 12) })
  collection = new OrvelleCollectionModel()
  shown = []
  collection.on('change', () => shown.push(idsOf(collection.orvelles())))
})

test('the most recently created or used room comes first, and on a tie the later in the list', () => {
  collection.setMostRecentlyUsedOrvelles({ old: new Date(Date.now() - 60_000).toISOString() })
  collection.updateOrvelles([room('old', 90), room('hour', 1), room('new'), room('twin', 1)])
  expect(idsOf(collection.orvelles())).toBe('new old twin hour')
  collection.forgetMostRecentlyUsedOrvelle('old')
  expect(idsOf(collection.orvelles())).toBe('new twin hour old')
})

test('a placeholder is shown for a second before the newest list replaces it', () => {
  collection.updateOrvelles([room('a', 1)])
  collection.addPlaceholder('Kitchen', 'Kitchen', 'created')
  vi.advanceTimersByTime(300)
  collection.updateOrvelles([room('a', 1), room('b')])
  collection.updateOrvelles([room('c', 2), room('a', 1)])
  vi.advanceTimersByTime(699)
  expect(shown.at(-1)).toBe('[Kitchen] a')
  vi.advanceTimersByTime(1)
  expect(shown.slice(1)).toEqual(['[Kitchen] a', 'a c'])
})

test('a second placeholder within the second loses no list', () => {
  collection.addPlaceholder('x', 'x', 'created')
  collection.updateOrvelles([room('a')])
  vi.advanceTimersByTime(500)
  collection.addPlaceholder('y', 'y', 'created')
  collection.updateOrvelles([room('a'), room('b')])
  vi.advanceTimersByTime(5000)
  expect(shown.at(-1)).toBe('b a')
  expect(vi.getTimerCount()).toBe(0)
})

test('a room that could not be left comes back in its place', () => {
  collection.updateOrvelles([room('a', 1), room('b', 2)])
  collection.addPlaceholder('a', 'a', 'deleted', room('a', 1).createdAt)
  expect(shown.at(-1)).toBe('[a] b')
  expect(idsOf(collection.realOrvelles())).toBe('b')
  collection.removePlaceholders()
  expect(shown.at(-1)).toBe('a b')
})

test('a room that was left does not reappear when its placeholder is removed while the new list is pending', () => {
  collection.updateOrvelles([room('a', 1), room('b', 2)])
  collection.addPlaceholder('a', 'a', 'deleted')
  collection.updateOrvelles([room('b', 2)])
  collection.removePlaceholders()
  vi.advanceTimersByTime(1000)
  expect(shown.at(-1)).toBe('b')
})

test('clearing drops a pending list', () => {
  collection.addPlaceholder('x', 'x', 'created')
  collection.updateOrvelles([room('a')])
  collection.clear()
  vi.advanceTimersByTime(2000)
  expect(shown.at(-1)).toBe('')
})

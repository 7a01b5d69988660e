import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import { makeFolder } from '../testing/test-cloud.ts'
import { Calls } from './calls.ts'

let documents: Documents
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  documents = new Documents(new Store(join(makeFolder(), 'cloud.sqlite')))
})
afterEach(() => void vi.useRealTimers())

const made = { id: randomUUID(), name: 'Orvelle', creator: 'ann', members: ['ann', 'bob'], ephemeral: true }

function placeCall(orvelle: typeof made): void {
  documents.put(`orvelles/${orvelle.id}`, orvelle)
  documents.put(`calls2/${orvelle.id}`, {
    status: 'pending',
    createdBy: 'ann',
    caller: { uid: 'ann' },
    createdAt: 0,
    modifiedAt: 0,
    expiresAt: 1000,
    orvelle,
    users: { bob: { status: 'pending' } },
  })
}

test('a call rings no longer than usual after the clock was set back', () => {
  const calls = new Calls(
    documents,
    () => false,
    () => undefined,
  )
  documents.put('config/any', {})
  vi.setSystemTime(Date.now() - 3600_000)
  placeCall(made)
  const statusForBob = () => calls.of('bob').incoming.map(({ call }) => call.users.bob?.status)
  expect(statusForBob()).toEqual(['pending'])
  vi.advanceTimersByTime(1000)
  expect(statusForBob()).toEqual(['missed'])
  vi.advanceTimersByTime(60_000)
  expect(statusForBob()).toEqual([])
})

test('a caller has a minute to confirm an accepted call, and does not keep it listed by writing it again', () => {
  const calls = new Calls(
    documents,
    () => false,
    () => undefined,
  )
  const later = { ...made, id: randomUUID() }
  for (const room of [made, later]) {
    placeCall(room)
    documents.patch(`calls2/${room.id}`, { users: { bob: { status: 'accepted' } } })
  }
  documents.patch(`calls2/${made.id}`, { status: 'accepted' })
  vi.advanceTimersByTime(50_000)
  expect(calls.of('bob').incoming).toHaveLength(2)
  documents.patch(`calls2/${made.id}`, { modifiedAt: 1 })
  vi.advanceTimersByTime(11_000)
  expect(calls.of('bob').incoming).toEqual([])
  expect(documents.get(`calls2/${later.id}`)?.data.status).toBe('user-cancelled')
})

test('an expired call deletes the empty room that was created for it, but no other room that it names', () => {
  const kitchen = { ...made, id: randomUUID(), creator: 'bob', ephemeral: false }
  for (const room of [made, kitchen]) placeCall(room)
  let isInUse = true
  new Calls(
    documents,
    () => isInUse,
    () => undefined,
  )
  vi.advanceTimersByTime(25 * 3600_000)
  expect(documents.list('orvelles')).toHaveLength(2)
  isInUse = false
  vi.advanceTimersByTime(24 * 3600_000)
  expect(documents.list('calls2')).toEqual([])
  expect(documents.list('orvelles').map(({ id }) => id)).toEqual([kitchen.id])
})

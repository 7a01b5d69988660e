import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import { makeFolder } from '../testing/test-cloud.ts'
import { Calls } from './calls.ts'

test('an expired call deletes the room that was created for it, but no other room that it names', () => {
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const documents = new Documents(new Store(join(makeFolder(), 'cloud.sqlite')))
  const made = { id: randomUUID(), name: 'Orvelle', creator: 'ann', members: ['ann', 'bob'], ephemeral: true }
  const kitchen = { ...made, id: randomUUID(), creator: 'bob', ephemeral: false }
  for (const orvelle of [made, kitchen]) {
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
  new Calls(documents, () => undefined)
  vi.advanceTimersByTime(25 * 3600_000)
  expect(documents.list('calls2')).toEqual([])
  expect(documents.list('orvelles').map(({ id }) => id)).toEqual([kitchen.id])
})

import { join } from 'node:path'
import { expect, test } from 'vitest'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import { makeFolder } from '../testing/test-cloud.ts'
import { Calls } from './calls.ts'

test('an old call takes along the room that was made for it, but no other room that it names', () => {
  const documents = new Documents(new Store(join(makeFolder(), 'cloud.sqlite')), [])
  const members = ['ann', 'bob']
  documents.put('orvelles/made', { id: 'made', creator: 'ann', members, ephemeral: true })
  documents.put('orvelles/kitchen', { id: 'kitchen', creator: 'bob', members, ephemeral: false })
  for (const id of ['made', 'kitchen']) {
    documents.put(`calls2/${id}`, { createdBy: 'ann', modifiedAt: 0, orvelle: { id, members }, users: {} })
  }
  new Calls(documents, () => undefined)
  expect(documents.list('calls2')).toEqual([])
  expect(documents.list('orvelles').map(({ id }) => id)).toEqual(['kitchen'])
})

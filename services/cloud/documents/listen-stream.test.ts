import { expect, onTestFinished, test } from 'vitest'
import { firestore, type Person } from '../testing/client.ts'
import { makeRoom } from '../testing/make-room.ts'
import { startTestCloud } from '../testing/test-cloud.ts'

const { collection, disableNetwork, enableNetwork, onSnapshot, query, where } = firestore

test('a resumed listener gets the new and the removed documents', async () => {
  const { people, cloud } = await startTestCloud()
  const [ann, bob] = (await people('Ann', 'Bob')) as [Person, Person]
  const [first, second, third] = [await makeRoom([ann, bob]), await makeRoom([ann, bob]), await makeRoom([ann, bob])]
  let names: string[] = []
  const own = query(collection(ann.documents, 'orvelles'), where('members', 'array-contains', ann.uid))
  onTestFinished(onSnapshot(own, (found) => (names = found.docs.map((room) => String(room.get('name'))).sort())))
  await expect.poll(() => names).toEqual(['Kitchen', 'Kitchen', 'Kitchen'])

  await disableNetwork(ann.documents)
  cloud.documents.patch(`orvelles/${first.id}`, { name: 'Roof' })
  await enableNetwork(ann.documents)
  await expect.poll(() => names).toEqual(['Kitchen', 'Kitchen', 'Roof'])

  await disableNetwork(ann.documents)
  cloud.documents.patch(`orvelles/${second.id}`, { members: [bob.uid] })
  cloud.documents.patch(`orvelles/${third.id}`, { name: 'Cellar' })
  await enableNetwork(ann.documents)
  await expect.poll(() => names).toEqual(['Cellar', 'Roof'])
})

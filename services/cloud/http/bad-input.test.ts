import { once } from 'node:events'
import { connect } from 'node:net'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import type { Person } from '../testing/client.ts'
import { makeRoom } from '../testing/make-room.ts'
import { makeFolder, startTestCloud } from '../testing/test-cloud.ts'
import { largestBody } from './exchange.ts'

const root = 'projects/orvelle/databases/(default)/documents'

async function commit(port: number, write: object, writer?: Person): Promise<number> {
  const token = await writer?.accounts.currentUser!.getIdToken()
  const answer = await fetch(`http://127.0.0.1:${port}/v1/${root}:commit`, {
    method: 'POST',
    headers: token ? { Authorization: `Bearer ${token}` } : {},
    body: JSON.stringify({ writes: [write] }),
  })
  return answer.status
}

test('what no client would send ends at most its own connection', async () => {
  const { port } = await startTestCloud()
  const address = `http://127.0.0.1:${port}`
  const upgrade = `GET / HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n`
  for (let time = 0; time < 30; time++) {
    const socket = connect(port, '127.0.0.1')
    await once(socket, 'connect')
    socket.write(upgrade, () => socket.resetAndDestroy()) // gone before it is refused
    await once(socket, 'close')
  }

  const endless = new WebSocket(`ws://127.0.0.1:${port}/.ws`)
  await once(endless, 'open')
  for (const part of ['999999', ...Array<string>(3).fill('x'.repeat(largestBody / 2))]) endless.send(part)
  await once(endless, 'close')

  const channel = `${address}/google.firestore.v1.Firestore/Listen/channel`
  const body = new URLSearchParams({ count: '1e15', ofs: '-1e15', req0___data__: '{}' })
  expect((await fetch(channel, { method: 'POST', body })).status).toBe(200)
  expect((await fetch(`${address}/v0/b/pictures/o/%zz`)).status).toBe(400)
})

test.each<object>([
  { timestampValue: 'yesterday' },
  { integerValue: {} },
  { constructor: 'x' },
  { mapValue: { fields: { seconds: { doubleValue: 1e30 }, nanoseconds: { doubleValue: 0 } } } },
])('a profile with the name %j, which would stop the clients of others, is refused', async (name) => {
  const { people, port } = await startTestCloud()
  const [ann] = (await people('Ann')) as [Person]
  const fields = { uid: { stringValue: ann.uid }, name }
  expect(await commit(port, { update: { name: `${root}/users/${ann.uid}`, fields } }, ann)).toBeGreaterThanOrEqual(400)
})

test.each([
  ['0000-01-01T00:00:00Z', 400],
  ['9999-12-31T23:59:59Z', 200],
  ['9999-12-31T24:00:00Z', 400],
])('a room takes only a time that its members can read: %s gets %i', async (timestampValue, status) => {
  const { people, port } = await startTestCloud()
  const [ann] = (await people('Ann')) as [Person]
  const { id } = await makeRoom([ann])
  const update = { name: `${root}/orvelles/${id}`, fields: { lastUpdated: { timestampValue } } }
  expect(await commit(port, { update, updateMask: { fieldPaths: ['lastUpdated'] } }, ann)).toBe(status)
})

test('a refused write does not tell whether the document exists, and a huge one is not worked out', async () => {
  const { people, port } = await startTestCloud()
  const [ann, eve] = (await people('Ann', 'Eve')) as [Person, Person]
  const { id } = await makeRoom([ann])
  await ann.call('getVideoServerConfig2', { 'orvelle-id': id })
  const answers = new Set<number>()
  for (const name of [`${root}/session-resources/${id}`, `${root}/session-resources/none`]) {
    const empty = { update: { name }, updateMask: { fieldPaths: [] } }
    const fields = { filler: { stringValue: 'x'.repeat(199_950) } } // too large only together with what is stored
    const filling = { update: { name, fields }, updateMask: { fieldPaths: ['filler'] } }
    for (const write of [{ verify: name }, { delete: name }, empty, filling]) {
      for (const writer of [undefined, eve]) {
        for (const exists of [true, false])
          answers.add(await commit(port, { ...write, currentDocument: { exists } }, writer))
      }
    }
  }
  expect([...answers]).toEqual([403])

  const fieldPaths = Array.from({ length: 6000 }, (_, place) => `field${place}`)
  expect(await commit(port, { update: { name: `${root}/users/${eve.uid}` }, updateMask: { fieldPaths } }, eve)).toBe(
    400,
  )
})

test('stored records that cannot be used are skipped at the start', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = makeFolder()
  const store = new Store(join(folder, 'cloud.sqlite'))
  const documents = new Documents(store)
  for (const collection of ['calls2', 'orvelles', 'friendships', 'users', 'mail']) {
    documents.put(`${collection}/broken`, { modifiedAt: { toString: 1 }, members: 7, users: 'x' })
  }
  store
    .map('partings')
    .set('gone', { uid: 'eve', writes: [{ path: `users-online/eve${'/a'.repeat(4000)}`, value: 1 }] })
  store.close()

  const { people, cloud } = await startTestCloud({ folder })
  await makeRoom(await people('Ann'))
  expect(cloud.outbox.list()).toEqual([])
})

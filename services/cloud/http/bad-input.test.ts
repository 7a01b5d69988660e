import { once } from 'node:events'
import { connect } from 'node:net'
import { expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { Person } from '../testing/client.ts'
import { startTestCloud } from '../testing/test-cloud.ts'
import { largestBody } from './exchange.ts'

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
  const root = 'projects/orvelle/databases/(default)/documents'
  const fields = { uid: { stringValue: ann.uid }, name }
  const answer = await fetch(`http://127.0.0.1:${port}/v1/${root}:commit`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${await ann.accounts.currentUser!.getIdToken()}` },
    body: JSON.stringify({ writes: [{ update: { name: `${root}/users/${ann.uid}`, fields } }] }),
  })
  expect(answer.ok).toBe(false)
})

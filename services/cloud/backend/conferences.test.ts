import { randomUUID } from 'node:crypto'
import { EventEmitter, once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SignedTokens } from '../accounts/signed-tokens.ts'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import { makeFolder } from '../testing/test-cloud.ts'
import { endCallsOfFormerMembers } from './conferences.ts'

test('the conference server learns of a removal and of a new password although both services died at that moment', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const file = join(makeFolder(), 'cloud.sqlite')
  const accounts = new EventEmitter<{ 'password-changed': [uid: string] }>()
  const told: unknown[] = []
  let isDying = true
  const server = createServer(({ headers, socket }, response) => {
    if (isDying) return socket.destroy()
    told.push(new SignedTokens('key').read(headers.authorization!, 'removal'))
    response.end()
  }).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const start = () => {
    const store = new Store(file)
    const documents = new Documents(store)
    const stop = endCallsOfFormerMembers({ store, documents, accounts }, (server.address() as AddressInfo).port, 'key')
    const end = () => {
      stop()
      store.close()
    }
    return { documents, end }
  }

  const id = randomUUID()
  const first = start()
  const room = { id, name: 'Kitchen', creator: 'ann', members: ['ann', 'bob'], ephemeral: false }
  first.documents.put(`orvelles/${id}`, room)
  const asked = once(server, 'request')
  first.documents.patch(`orvelles/${id}`, { members: ['ann'] })
  accounts.emit('password-changed', 'ann')
  vi.advanceTimersByTime(10_000)
  await asked
  first.end()
  isDying = false
  onTestFinished(start().end)
  const known = [{ userId: 'bob', conferences: [id, `av-${id}`] }, { userId: 'ann' }]
  await expect.poll(() => told).toEqual(expect.arrayContaining(known.map((one) => expect.objectContaining(one))))
})

import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { SignedTokens } from '../accounts/signed-tokens.ts'
import { Documents } from '../documents/documents.ts'
import { Store } from '../store/store.ts'
import { makeFolder } from '../testing/test-cloud.ts'
import { endCallsOfFormerMembers } from './conferences.ts'

test('the conference server learns of a removal although both services died at that moment', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const file = join(makeFolder(), 'cloud.sqlite')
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
    const stop = endCallsOfFormerMembers(store, documents, (server.address() as AddressInfo).port, 'key')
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
  vi.advanceTimersByTime(10_000)
  await asked
  first.end()
  isDying = false
  onTestFinished(start().end)
  await expect.poll(() => told[0]).toMatchObject({ userId: 'bob', conferences: [id, `av-${id}`] })
})

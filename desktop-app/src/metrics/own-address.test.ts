import { once } from 'node:events'
import { createServer, type AddressInfo } from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { endsTo, routeOf } from './own-address.ts'

test('a server is reached from the address that the routes prefer or from a given one, until it has gone', async () => {
  const server = createServer((socket) => socket.resume()).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const ends = { own: '127.0.0.1', server: '127.0.0.1' }
  const other = { ...ends, own: '127.0.0.2' }
  expect(await endsTo(url)).toEqual(ends)
  expect(await endsTo(url, other)).toEqual(other)
  expect(await routeOf(ends)).toBe('127.0.0.1')
  expect(await routeOf(other)).toBeNull() // No network of this machine lists it.
  server.close()
  expect(await endsTo(url)).toBeNull()
})

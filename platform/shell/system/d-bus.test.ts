import { mkdtempDisposableSync } from 'node:fs'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { Bus, busItself } from './d-bus.ts'

test('a call fails when the bus goes away, and so does each one after that', async () => {
  using folder = mkdtempDisposableSync(path.join(tmpdir(), 'bus-'))
  const socket = path.join(folder.path, 'socket')
  const server = createServer((client) => client.once('data', () => client.end('OK 1234\r\n'))).listen(socket)
  onTestFinished(() => void server.close())
  const bus = new Bus(socket)
  for (let count = 0; count < 2; count++) {
    await expect(bus.call({ ...busItself, member: 'GetId' })).rejects.toThrow('The bus is closed')
  }
})

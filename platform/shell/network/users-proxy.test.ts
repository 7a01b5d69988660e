import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { useUsersProxy } from './users-proxy.ts'

test('other machines are asked through the proxy, and this one directly', async () => {
  const server = createServer((_, response) => response.end('local')).listen(0, '127.0.0.1')
  onTestFinished(() => void server.close().closeAllConnections())
  await once(server, 'listening')
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  vi.stubEnv('https_proxy', address)
  const asked = once(server, 'connect')
  useUsersProxy()
  fetch('https://team.test').catch(() => {})
  const [{ url }, socket] = await asked
  socket.destroy()
  expect(url).toBe('team.test:443')
  expect(await (await fetch(address)).text()).toBe('local')
})

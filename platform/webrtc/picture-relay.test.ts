import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { PictureRelay } from './picture-relay.ts'

test('the way over the server comes back after an outage that outlasts the first attempt', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const open = async (port = 0) => {
    const server = new WebSocketServer({ port })
    await once(server, 'listening')
    return server
  }
  const server = await open()
  const { port } = server.address() as AddressInfo
  const relay = new PictureRelay(() => [])
  onTestFinished(() => relay.end())
  relay.connect(`ws://localhost:${port}/channel`)
  await once(server, 'connection')
  server.close()
  for (const client of server.clients) client.terminate()
  await expect.poll(() => vi.getTimerCount()).toBe(1)
  vi.advanceTimersToNextTimer()
  await expect.poll(() => vi.getTimerCount()).toBe(1)

  const reopened = await open(port)
  onTestFinished(() => reopened.close())
  vi.advanceTimersToNextTimer()
  await once(reopened, 'connection')
})

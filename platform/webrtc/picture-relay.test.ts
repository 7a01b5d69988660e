import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import { PictureRelay } from './picture-relay.ts'

test('the way over the server is tried again after any outage, but not where the server knows no such way', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const http = createServer().listen(0)
  onTestFinished(() => void http.close())
  await once(http, 'listening')
  const relay = new PictureRelay(() => [])
  onTestFinished(() => relay.end())
  const pictures: number[] = []
  relay.from('ann').watch(({ byteLength }) => pictures.push(byteLength))
  const willTryAgain = () => expect.poll(() => vi.getTimerCount()).toBe(1)
  const answerWith = async (status: number) => {
    const [, response] = (await once(http, 'request')) as [unknown, ServerResponse]
    response.writeHead(status).end()
    await once(response.req.socket, 'close')
  }

  relay.connect(`ws://localhost:${(http.address() as AddressInfo).port}/channel`)
  await answerWith(502)
  await willTryAgain()
  const server = new WebSocketServer({ server: http })
  vi.advanceTimersToNextTimer()
  const [connection] = await once(server, 'connection')
  await expect.poll(() => pictures).toEqual([0, 0]) // Some may be missing, and the next must not build on them.
  http.removeAllListeners('upgrade')
  connection.terminate()
  await willTryAgain()
  vi.advanceTimersToNextTimer()
  await answerWith(404)
  await new Promise(setImmediate)
  expect(vi.getTimerCount()).toBe(0)
})

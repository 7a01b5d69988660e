import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { WebSocket, WebSocketServer } from 'ws'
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

test.each([true, false])('a connection stays only while the server answers: %s', async (answers) => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  onTestFinished(() => void vi.useRealTimers())
  const server = new WebSocketServer({ port: 0, autoPong: answers })
  onTestFinished(() => void server.close())
  const relay = new PictureRelay(() => [])
  onTestFinished(() => relay.end())
  relay.connect(`ws://localhost:${(server.address() as AddressInfo).port}/channel`)
  const [connection] = (await once(server, 'connection')) as [WebSocket]
  await expect.poll(() => vi.getTimerCount()).toBe(1)
  for (let ping = 0; ping < 3 && connection.readyState === WebSocket.OPEN; ping++) {
    vi.advanceTimersToNextTimer()
    await Promise.race([once(connection, 'ping'), once(connection, 'close')])
    await new Promise((resolve) => setTimeout(resolve, 50)) // For the answer.
  }
  expect(connection.readyState === WebSocket.OPEN).toBe(answers)
})

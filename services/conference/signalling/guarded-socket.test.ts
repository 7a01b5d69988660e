import { EventEmitter } from 'node:events'
import { TokenBucket } from '@orvelle/lib-base/token-bucket.ts'
import { expect, test } from 'vitest'
import type { WebSocket } from 'ws'
import { GuardedSocket } from './guarded-socket.ts'

function work(ms: number): void {
  const startedAt = process.threadCpuUsage()
  for (let used = 0; used < ms * 1000;) {
    const { user, system } = process.threadCpuUsage(startedAt)
    used = user + system
  }
}

test('short messages that are much work hold up the process no longer from many sockets than from one', async () => {
  const budget = { amount: new TokenBucket(1e9, 1e9), time: new TokenBucket(1, 100) }
  let handled = 0
  const onMessage = () => {
    handled++
    work(20)
  }
  for (let count = 0; count < 10; count++) {
    const socket = Object.assign(new EventEmitter(), { readyState: 1, OPEN: 1, pause: () => {}, resume: () => {} })
    new GuardedSocket(socket as unknown as WebSocket, { perMessage: 0 }, onMessage, budget)
    socket.emit('message', Buffer.alloc(1))
  }
  expect(handled).toBeLessThan(5)
  await expect.poll(() => handled).toBe(10)
})

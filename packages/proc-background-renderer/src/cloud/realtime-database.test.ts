import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { onValue, ref } from 'firebase/database'
import { expect, onTestFinished, test, vi } from 'vitest'

test('after a long outage the connection is tried at least once a minute, unless it is switched off', async () => {
  const tries: number[] = []
  const server = createServer((socket) => {
    tries.push(Date.now())
    socket.on('error', () => {}).resetAndDestroy()
  })
  await once(server.listen(0, '127.0.0.1'), 'listening')
  onTestFinished(() => void server.close())
  vi.stubGlobal('window', { addEventListener() {} })
  vi.doMock('./firebase-app.ts', async () => ({
    firebaseApp: (await import('firebase/app')).initializeApp({ projectId: 'orvelle' }),
    firebaseProjectId: 'orvelle',
    emulators: { database: (server.address() as AddressInfo).port },
    teamServer: undefined,
  }))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const pass = async (minutes: number) => {
    for (let second = 0; second < minutes * 60; second++) {
      await vi.advanceTimersByTimeAsync(1000)
      await nextTurn()
    }
  }

  const { disconnect, realtimeDatabase } = await import('./realtime-database.ts')
  onValue(ref(realtimeDatabase, 'users-online/ann'), () => {})
  await pass(20)
  const pauses = tries.map((time, place) => time - (tries[place - 1] ?? time))
  expect(Math.max(...pauses)).toBeLessThanOrEqual(62_000)
  disconnect()
  const count = tries.length
  await pass(3)
  expect(tries.length).toBe(count)
})

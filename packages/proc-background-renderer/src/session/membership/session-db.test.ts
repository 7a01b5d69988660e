import { Scope } from '@orvelle/lib-base/scope.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FakeRealtimeValues } from '../../testing/fake-realtime-values.ts'
import { ann } from '../../testing/people.ts'
import type { SessionDBRecord } from './membership-record.ts'
import { SessionDB } from './session-db.ts'

vi.mock('@orvelle/lib-ipc/helpers/os-info.ts', () => ({ getOSInfo: () => ({ name: 'Windows' }) }))

const cloud = {
  isShownOnline: () => true,
  enableUserPresence: async () => {},
  keepAliveResourceAllocation: vi.fn(async () => {}),
  cleanupResourceAllocation: async () => {},
}
let database: FakeRealtimeValues
const onFailedAttempt = vi.fn()

const allocate = (endpointId: string, orvelleId = 'kitchen') =>
  new SessionDB(new Scope(), database, cloud, { user: ann, deviceId: 'laptop', orvelleId, endpointId, colorId: 0 })
const recordOf = (room = 'kitchen') => database.read<SessionDBRecord>(`/orvelle-sessions/${room}`)
const activeIn = (room?: string) => Object.keys(recordOf(room)?.active ?? {})

beforeEach(() => {
  vi.useFakeTimers({ now: 1000 })
  database = new FakeRealtimeValues()
})
afterEach(() => void vi.useRealTimers())

test('the first member starts the session, the last one stops it, and nothing runs afterwards', async () => {
  database.write('/orvelle-sessions/kitchen/left/old', { uid: 'bob', t: 5 })
  const [first, second] = [allocate('a'), allocate('b')]
  await first.joinActive('a', 'a', onFailedAttempt)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await second.joinActive('b', 'b', onFailedAttempt)).toMatchObject({
    start: 1000,
    active: { a: { seen: 61_000 } },
  })
  expect(cloud.keepAliveResourceAllocation).toHaveBeenCalledWith('kitchen', 'a')

  expect(await first.stop()).not.toHaveProperty('stop')
  expect(await second.stop()).toMatchObject({ stop: 61_000, left: { a: { t: 61_000 }, b: { t: 61_000 } } })
  expect([activeIn(), database.triggers.size, vi.getTimerCount()]).toEqual([[], 0, 0])
})

test('a member whom a lost connection has removed comes back, however many attempts it takes', async () => {
  await allocate('a').joinActive('a', 'a', onFailedAttempt)
  const transact = vi.spyOn(database, 'transact').mockRejectedValue(new Error('disconnect'))
  database.disconnect()
  await vi.advanceTimersByTimeAsync(5000)
  expect(activeIn()).toEqual([])
  transact.mockRestore()
  await vi.advanceTimersByTimeAsync(2000)
  expect([activeIn(), database.triggers.size]).toEqual([['a'], 2])
})

test('when the leave does not get through, the server still removes the member', async () => {
  const member = allocate('a')
  await member.joinActive('a', 'a', onFailedAttempt)
  database.delivery = new Promise(() => {})
  const stopped = member.stop()
  await vi.advanceTimersByTimeAsync(3000)
  expect(await stopped).toBeNull()
  database.disconnect()
  expect(activeIn()).toEqual([])
})

test('a stop during a slow join leaves no entry, and does not touch the next session', async () => {
  database.delivery = new Promise((resolve) => setTimeout(resolve, 2500))
  const old = allocate('a')
  const joined = old.joinActive('a', 'a', onFailedAttempt)
  await vi.advanceTimersByTimeAsync(100)
  void old.stop()
  const next = allocate('b', 'garden').joinActive('b', 'b', onFailedAttempt)
  await vi.advanceTimersByTimeAsync(10_000)
  expect([await joined, await next]).toEqual([null, recordOf('garden')])
  expect([activeIn('kitchen'), activeIn('garden')]).toEqual([[], ['b']])
})

test('ids that would reach another record are refused', async () => {
  expect(() => allocate('a', 'kitchen/active')).toThrow('Not a valid id')
  await expect(allocate('a').joinActive('a.b', 'a', onFailedAttempt)).rejects.toThrow('Not a valid id')
  expect([recordOf(), database.triggers.size]).toEqual([null, 0])
})

import { expect, test, vi } from 'vitest'
import { joinedRoom } from '../testing/joined-room.ts'
import { Statistics } from './statistics.ts'

test('statistics go to each window and channel once, until it unsubscribes or the conference ends', async () => {
  const { room, conference, scope } = joinedRoom()
  const sendToWindow = vi.fn(() => 'sent' as const)
  const statistics = new Statistics(room, {
    role: 'av-backend',
    session: () => ({ sendRtcMetrics: async () => {} }),
    trace: () => ({ entry: () => {}, identity: () => {} }),
    sendToWindow,
  })
  const subscribe = () => statistics.subscribeToRemoteStats('av', 'stats', 5)
  const measure = (value: number) => conference.fire('cq.remote_stats_updated', 'her', value)

  expect(await subscribe()).toBe(true)
  await expect(subscribe()).rejects.toThrow('stats-5 already registered')
  measure(1)
  await statistics.unsubscribeFromStats('av', 'stats', 5)
  measure(2)
  await subscribe()
  measure(3)
  scope.end()
  measure(4)
  expect(sendToWindow.mock.calls).toEqual([
    [5, 'stats', 'her', 1],
    [5, 'stats', 'her', 3],
  ])
})

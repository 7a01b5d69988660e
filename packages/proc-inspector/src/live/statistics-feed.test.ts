import { EventEmitter } from 'node:events'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { ConferenceParticipant } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { expect, test } from 'vitest'
import { StatisticsFeed } from './statistics-feed.ts'

const channels = ['local-capture', 'remote-capture', 'local-av', 'remote-av'].map(
  (source) => `jitsi-${source}-stats-for-inspector`,
)

function setUp() {
  const page = new EventEmitter()
  const joined = new Set<string>()
  const subscribed = new Set<string>()
  const asked: string[] = []
  const self = { id: 'first' } as ConferenceParticipant
  async function subscribe(kind: string, channel: string) {
    asked.push(channel)
    if (subscribed.has(channel)) throw new Error(`subscribeToLocalStats: ${channel}-5 already registered`)
    if (joined.has(kind)) subscribed.add(channel)
    return joined.has(kind)
  }
  const scope = new Scope()
  const feed = new StatisticsFeed(scope, {
    webContentsId: 5,
    conferences: {
      inConference: async () => joined.has('capture'),
      getCurrentParticipants: async () => [self],
      subscribeToLocalStats: subscribe,
      subscribeToRemoteStats: subscribe,
      unsubscribeFromStats: async (_kind, channel) => void subscribed.delete(channel),
    },
    transport: {
      listen(channel, listener) {
        page.on(channel, listener)
        return () => page.off(channel, listener)
      },
    },
  })
  function send(index: number, ...args: unknown[]) {
    if (subscribed.has(channels[index]!)) page.emit(channels[index]!, undefined, ...args)
  }
  return { feed, scope, page, joined, subscribed, asked, self, send }
}

test('subscribes each channel once, also when the audio/video conference joins later', async () => {
  const { feed, joined, asked, send } = setUp()
  await feed.update()
  expect(asked).toEqual([])

  joined.add('capture')
  await Promise.all([feed.update(), feed.update()])
  joined.add('av')
  await feed.update()
  await feed.update()
  expect(asked).toEqual([0, 1, 2, 2, 3].map((index) => channels[index]))

  send(2, { jvbRTT: 1 })
  send(2, { jvbRTT: 2 })
  send(3, 'bob', { jvbRTT: 3 })
  expect(feed.samples).toEqual({
    capture: { remote: {} },
    av: { local: { jvbRTT: 2 }, remote: { bob: { jvbRTT: 3 } } },
  })
})

test('forgets a session that has ended, follows the next one, and unsubscribes at its own end', async () => {
  const { feed, scope, page, joined, subscribed, self, send } = setUp()
  joined.add('capture').add('av')
  await feed.update()
  send(0, { jvbRTT: 1 })

  joined.clear()
  subscribed.clear()
  await feed.update()
  expect(feed.samples.capture.local).toBeUndefined()
  expect(page.eventNames()).toEqual([])

  joined.add('capture').add('av')
  await feed.update()
  send(0, { jvbRTT: 2 })
  expect(feed.samples.capture.local).toEqual({ jvbRTT: 2 })

  // No update falls between this session and the next.
  subscribed.clear()
  self.id = 'second'
  await feed.update()
  send(0, { jvbRTT: 3 })
  expect(feed.samples.capture.local).toEqual({ jvbRTT: 3 })

  scope.end()
  expect([...subscribed, ...page.eventNames()]).toEqual([])
})

test('takes over a subscription that the conference already has', async () => {
  const { feed, joined, subscribed, send } = setUp()
  joined.add('capture').add('av')
  subscribed.add(channels[0]!)
  await feed.update()
  send(0, { jvbRTT: 1 })
  expect(feed.samples.capture.local).toEqual({ jvbRTT: 1 })
  expect([...subscribed]).toEqual(channels)
})

// @vitest-environment jsdom
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import '../testing/fake-desktop.ts'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { localUserOf, remoteUserOf } from '../session/session-users.ts'
import { ann, participant } from '../testing/people.ts'
import { bridgeEntry } from './bridge-entry.ts'
import type { FeatureHandlers } from './peer-channel.ts'
import { Peers } from './peers.ts'

vi.mock('@orvelle/lib-ipc/settings/stun-servers.ts', () => ({ stunServers: () => [] }))

class FakeChannel extends EventTarget {
  readyState = 'connecting'
  readonly send = vi.fn()
  readonly close = vi.fn()

  become(state: 'open' | 'closed'): void {
    this.readyState = state
    this.dispatchEvent(new Event(state === 'open' ? 'open' : 'close'))
  }
}

class FakeConnection extends EventTarget {
  readonly channel = new FakeChannel()
  readonly close = vi.fn()

  createDataChannel() {
    connections.push(this)
    return this.channel
  }
}

const out: PeerMessage = { event: 'MOUSE_OUT_EVENT', wid: 7 }
const boundsOf = (...positions: object[]) => ({ event: 'WINDOW_BOUNDS_EVENT', positions }) as PeerMessage
let connections: FakeConnection[]

function meetBob() {
  const conferences = { send: vi.fn(async (_message: PeerMessage) => {}), hasDesktopTrack: async () => false }
  const handled = vi.fn()
  const handlers: Partial<FeatureHandlers> = { MOUSE_OUT_EVENT: handled, WINDOW_BOUNDS_EVENT: handled }
  const peers = new Peers(conferences)
  const session = { scope: new Scope(), localUser: localUserOf(ann, 'laptop') }
  const report = participant('bob')
  peers.add(session, { user: remoteUserOf(report), report }, () => ({ handlers: handlers as FeatureHandlers }))
  const display = { isChanging: false }
  const entry = bridgeEntry({ peers, isDisplayChanging: () => display.isChanging, receiveFile() {} })
  const receive = (msgPayload: PeerMessage, from = 'bob') => entry.receiveFromDataChannel({ from, msgPayload })
  const bridged = () => conferences.send.mock.calls.map(([message]) => message)
  return { peers, session, bob: peers.get('bob')!, display, receive, handled, bridged }
}

beforeEach(() => {
  connections = []
  vi.useFakeTimers()
  vi.stubGlobal('RTCPeerConnection', FakeConnection)
})
afterEach(() => void vi.useRealTimers())

test('input takes the direct channel while that takes it, overtaking nothing, and bounds always take the bridge', () => {
  const { peers, bob, receive, handled, bridged } = meetBob()
  receive(out)
  const { channel, close } = connections[0]!
  bob.send(out)
  channel.become('open')
  bob.send(out)
  bob.send(boundsOf())
  expect(channel.send).not.toHaveBeenCalled()
  vi.advanceTimersByTime(500)
  expect(JSON.parse(channel.send.mock.calls[0]![0])).toMatchObject({ from: 'OVDC', to: 'bob', msgPayload: out })
  channel.send.mockThrowOnce(new TypeError('too large'))
  bob.send(out)
  bob.send(out)
  expect(channel.send).toHaveBeenCalledTimes(2)
  vi.advanceTimersByTime(500)
  expect(channel.send).toHaveBeenCalledTimes(3)
  expect(bridged()).toEqual([out, boundsOf(), out])

  for (const wid of [8, 'x']) {
    channel.dispatchEvent(new MessageEvent('message', { data: JSON.stringify({ msgPayload: { ...out, wid } }) }))
  }
  expect(handled.mock.calls).toEqual([[out], [{ ...out, wid: 8 }]])

  peers.remove('bob')
  expect([channel.close, close].map(({ mock }) => mock.calls.length)).toEqual([1, 1])
})

test('a member can paste the longest text at once, but not fill a direct channel with long messages', () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  const { receive, handled } = meetBob()
  receive(out)
  const { channel } = connections[0]!
  const receiveDirectly = (times: number, length: number) => {
    handled.mockClear()
    const data = JSON.stringify({ msgPayload: out }).padEnd(length)
    for (let count = 0; count < times; count++) channel.dispatchEvent(new MessageEvent('message', { data }))
    return handled.mock.calls.length
  }
  expect(receiveDirectly(490, 33_000)).toBe(490)
  expect(receiveDirectly(1000, 256_000)).toBeLessThan(100)
})

test('a channel that never opens is dropped and tried five times; one that opens renews the attempts', () => {
  const { receive } = meetBob()
  const talkFor = (seconds: number) => {
    for (let second = 0; second < seconds; second++) {
      vi.advanceTimersByTime(1000)
      receive(out)
    }
  }
  talkFor(20)
  expect(connections).toHaveLength(2)
  expect(connections[0]!.close).toHaveBeenCalled()
  connections[1]!.channel.become('open')
  connections[1]!.channel.become('closed')
  talkFor(1)
  expect(connections).toHaveLength(2)
  talkFor(300)
  expect(connections).toHaveLength(7)
})

test('windows pass only with a desktop track and outside a display change; terminals and empty bounds need no track', async () => {
  const { peers, display, receive, handled } = meetBob()
  await vi.advanceTimersByTimeAsync(0)
  receive(boundsOf({ id: 1 }))
  receive(boundsOf())
  const terminal = boundsOf({ id: 4, surfaceType: 'terminal' })
  receive(terminal)
  receive(out, 'a stranger')
  peers.setVideoTrackStatus('bob', true)
  receive(boundsOf({ id: 2 }))
  display.isChanging = true
  receive(boundsOf({ id: 3 }))
  receive(out)
  expect(handled.mock.calls.flat()).toEqual([boundsOf(), terminal, boundsOf({ id: 2 }), out])
})

test("a member whose parts can't be created is listed all the same, and sent nothing", async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const { peers, session, receive, bridged } = meetBob()
  const report = participant('cyd')
  peers.add(session, { user: remoteUserOf(report), report }, () => {
    throw new Error('no cursor')
  })
  receive(out, 'cyd')
  for (const peer of peers.all) peer.send(out)
  expect([peers.all.length, bridged(), connections]).toEqual([2, [out], []])
  session.scope.end()
  expect(peers.all).toEqual([])
})

test('a ping is echoed once, measured by its own echo, and given up after ten seconds', async () => {
  const { peers, receive, bridged } = meetBob()
  vi.setSystemTime(1000)
  receive({ event: 'PING', id: 9, data: 'x', date1: 990 })
  const both = Promise.all([peers.sendPings(), peers.sendPings()])
  vi.advanceTimersByTime(40)
  receive({ event: 'PING', id: 5, date1: 0, date2: 0 })
  receive({ event: 'PING', id: 1, date1: 1000, date2: 1030 })
  const result = { rtt: 40, trip1: 30, trip2: 10, user: 'bob' }
  expect(await both).toEqual([[result], [result]])
  expect(bridged()).toEqual([
    { event: 'PING', id: 9, data: 'x', date1: 990, date2: 1000 },
    { event: 'PING', id: 1, date1: 1000 },
  ])

  const unanswered = peers.sendPings()
  vi.advanceTimersByTime(10_000)
  expect(await unanswered).toEqual([{ rtt: 0, trip1: 0, trip2: 0, user: 'bob', timeout: true }])
})

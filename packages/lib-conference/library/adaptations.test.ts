import { EventEmitter } from 'node:events'
import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { compileFunction } from 'node:vm'
import { expect, onTestFinished, test, vi } from 'vitest'
import { adaptLibraryFile } from './adaptations.ts'

interface Pings {
  connection: { sendIQ2(request: unknown, options: { timeout: number }): Promise<void> }
  startInterval(address: string): void
}

interface Conference {
  prototype: { onRemoteTrackAdded(track: unknown): void }
}

/** Loads one file of the library without a page. What `stub` returns stands in for the file's imports. */
function load<Export>(file: string, stub: (name: string) => unknown): Export {
  const place = createRequire(import.meta.url).resolve(`@lyno/lib-jitsi-meet/dist/${file}`)
  const exports = {} as { default: Export }
  const run = compileFunction(adaptLibraryFile(file, readFileSync(place, 'utf8')), ['exports', 'require'])
  run(exports, (name: string) => stub(name) ?? createRequire(place)(name))
  return exports.default
}

function loadPings(): new (options: Record<string, unknown>) => Pings {
  const request = { c: () => request }
  const silent = { info() {}, warn() {}, error() {} }
  const stubs: Record<string, unknown> = {
    'strophe.js': { Strophe: { NS: {} }, $iq: () => request },
    '@jitsi/logger': { getLogger: () => silent },
    '../util/GlobalOnErrorHandler': { callErrorHandler() {} },
  }
  return load('modules/xmpp/strophe.ping.js', (name) => stubs[name])
}

test.each([
  ['given up when its server is silent', Infinity, 1],
  ['kept when its server speaks again before it answers them', 44_000, 0],
])('after four pings in vain, a connection is %s', async (_outcome, speaksAt, timesGivenUp) => {
  vi.useFakeTimers({ now: 0 })
  vi.stubGlobal('window', globalThis)
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const giveUp = vi.fn()
  const pings = new (loadPings())({
    pingOptions: { threshold: 4 },
    getTimeSinceLastServerResponse: () => Date.now() - (Date.now() < speaksAt ? 0 : speaksAt),
    onPingThresholdExceeded: giveUp,
  })
  pings.connection = {
    sendIQ2: (_request, { timeout }) => new Promise((_, reject) => void setTimeout(reject, timeout)),
  }
  pings.startInterval('server')
  await vi.advanceTimersByTimeAsync(46_000)
  expect(giveUp).toHaveBeenCalledTimes(timesGivenUp)
})

test('a bridge channel that is opened twice, as its server is slow, stays open', () => {
  vi.useFakeTimers()
  onTestFinished(() => {
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const sockets: { readyState: number; onopen(): void; onclose(event: object): void }[] = []
  const openSocket = function (this: (typeof sockets)[number]) {
    sockets.push(this)
  }
  vi.stubGlobal('WebSocket', Object.assign(openSocket, { OPEN: 1 }))
  const silent = { info() {}, debug() {}, error() {} }
  const Channel = load<new (peer: null, url: string, emitter: EventEmitter) => { isOpen(): boolean }>(
    'modules/RTC/BridgeChannel.js',
    (name) => (name.endsWith('Events') ? undefined : { getLogger: () => silent, sendAnalytics() {} }),
  )
  const channel = new Channel(null, 'wss://bridge', new EventEmitter())
  const open = (index: number) => Object.assign(sockets[index]!, { readyState: 1 }).onopen()
  const close = (index: number) => Object.assign(sockets[index]!, { readyState: 3 }).onclose({})
  open(0)
  close(0)
  vi.advanceTimersByTime(3000)
  open(1)
  open(2)
  close(1)
  vi.advanceTimersByTime(10_000)
  expect([channel.isOpen(), sockets.length]).toEqual([true, 3])
})

test('a track that is added again after a direct call reports each change once', () => {
  const { prototype } = load<Conference>('JitsiConference.js', (name) =>
    /Jitsi\w+Events$/.test(name) ? undefined : { getLogger() {} },
  )
  const eventEmitter = new EventEmitter()
  const onMute = vi.fn()
  eventEmitter.on('conference.trackMuteChanged', onMute)
  const conference = { eventEmitter, isP2PActive: () => false, getParticipantById: () => ({ _tracks: [] }) }
  const track = Object.assign(new EventEmitter(), {
    addEventListener: EventEmitter.prototype.on,
    getParticipantId: () => 'bob',
  })
  for (let count = 0; count < 2; count++) prototype.onRemoteTrackAdded.call(conference, track)
  track.emit('track.trackMuteChanged')
  expect(onMute).toHaveBeenCalledExactlyOnceWith(track)
})

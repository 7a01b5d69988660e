import type { SessionApi } from '@orvelle/lib-ipc/contracts/session-api.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { provideInstallation } from '@orvelle/lib-ipc/settings/installation.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { FakeLibrary } from '../testing/fake-library.ts'
import { JitsiBackendBase } from './jitsi-backend-base.ts'

const params = {
  videoServerURL: 'https://calls.example',
  dataChannelProtocol: 'websocket',
  configJsUrl: 'https://calls.example/config.js',
  websocketUrl: 'wss://calls.example/xmpp',
} as ConferenceOpenParams
const codecs = { codecPreferenceOrder: ['vp9'] }
const connect = {
  siteID: 's',
  confID: 'c',
  endpointId: 'me',
  p2p: { enabled: true, ...codecs },
  videoQuality: { ...codecs, maxBitratesVideo: {} },
}

let library: FakeLibrary
let backend: Backend
let script: Promise<unknown>
const session = {
  backendDisconnect: vi.fn(async () => {}),
  sendRtcMetrics: vi.fn(async () => {}),
  onJoinStep: vi.fn(async () => {}),
}

class Backend extends JitsiBackendBase {
  p2pAnswer: Promise<unknown> = Promise.resolve()

  constructor() {
    super('capture-backend', {
      library: library.asLibrary,
      isP2pAllowed: true,
      sendToWindow: () => 'sent',
      traceStatistics: vi.fn(),
    })
  }

  open(): Promise<void> {
    return this.openJitsi(this.stay, 'Room', ['desktop'], params, { connect }, false)
  }

  protected override ensureAll(): void {
    this.sessionAPI = session as unknown as Client<SessionApi>
  }

  protected override async isP2pEnabled(): Promise<boolean> {
    await this.p2pAnswer
    return true
  }
}

beforeEach(() => {
  vi.stubGlobal('window', {})
  vi.stubGlobal('fetch', async () => {
    await script
    return new Response("var config = { hiddenDomain: 'recorder' }")
  })
  provideInstallation({ on: vi.fn() }, { settings: { stunServers: '' } } as never)
  script = Promise.resolve()
  library = new FakeLibrary()
  backend = new Backend()
})

const nextTask = () => new Promise((resolve) => setTimeout(resolve))

test.each<[string, (wait: Promise<unknown>) => void]>([
  ['the configuration script', (wait) => (script = wait)],
  ['the server', (wait) => (library.connecting = wait)],
  ['the peer-to-peer flag', (wait) => (backend.p2pAnswer = wait)],
  ['the room', (wait) => (library.joining = wait)],
  ['the desktop', (wait) => (library.opening = wait)],
])('a leave while open waits for %s aborts it, and the next open succeeds', async (_what, waitFor) => {
  const { promise, resolve } = Promise.withResolvers<void>()
  waitFor(promise)
  const first = backend.open().then(
    () => 'opened',
    (error: unknown) => String(error),
  )
  await nextTask()
  waitFor(Promise.resolve())
  const left = backend.leave()
  const second = backend.open()
  await nextTask()
  resolve()

  expect(await first).toMatch(/Connection was terminated while connecting|join was interrupted/)
  await Promise.all([left, second])
  await nextTask()
  expect(backend.isJoined).toBe(true)
  const conferences = library.connections.flatMap(({ conferences }) => conferences)
  expect({
    connections: library.connections.filter(({ isOpen }) => isOpen).length,
    conferences: conferences.filter(({ isLeft }) => !isLeft).length,
    desktops: library.tracks.filter((track) => track.isVideoTrack() && track.isLive).length,
  }).toEqual({ connections: 1, conferences: 1, desktops: 1 })
})

test('a second open fails and leaves the running conference alone', async () => {
  await backend.open()
  await expect(backend.open()).rejects.toThrow('openJitsi: already joined')
  expect(backend.isJoined).toBe(true)
})

test.each([
  ['the server', () => library.connections[0]!.fire('connection.connectionDisconnected', 'gone')],
  [
    'the bridge',
    () => library.connections[0]!.conferences[0]!.fire('conference.failed', 'conference.videobridgeNotAvailable'),
  ],
  ['the right to stay', () => library.connections[0]!.conferences[0]!.fire('conference.kicked', undefined, 'kicked')],
])('the loss of %s ends the capture and the session', async (_what, lose) => {
  await backend.open()
  session.backendDisconnect.mockClear()
  lose()
  await nextTask()
  expect(session.backendDisconnect).toHaveBeenCalledOnce()
  expect(library.tracks.find((track) => track.isVideoTrack())!.isLive).toBe(false)
  await backend.leave()
  expect(library.connections[0]!.conferences[0]!.listenerCount).toBe(0)
})

test('a leave is not reported as a lost connection', async () => {
  await backend.open()
  session.backendDisconnect.mockClear()
  await backend.leave()
  library.connections[0]!.fire('connection.connectionDisconnected')
  await nextTask()
  expect(session.backendDisconnect).not.toHaveBeenCalled()
})

test('statistics go to each window and channel once, until the leave', async () => {
  expect(await backend.subscribeToLocalStats('capture', 'stats', 5)).toBe(false)
  await backend.open()
  expect(await backend.subscribeToLocalStats('capture', 'stats', 5)).toBe(true)
  await expect(backend.subscribeToLocalStats('capture', 'stats', 5)).rejects.toThrow('stats-5 already registered')
  await backend.unsubscribeFromStats('capture', 'stats', 5)
  expect(await backend.subscribeToLocalStats('capture', 'stats', 5)).toBe(true)
})

import type { Track } from '@orvelle/lib-conference/library/conference-library.ts'
import { FakeLibrary, FakeTrack } from '@orvelle/lib-conference/testing/fake-library.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'
import { provideInstallation } from '@orvelle/lib-ipc/settings/installation.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { JitsiAVBackend } from './jitsi-av-backend.ts'

const session = { setJitsiId: vi.fn(async () => {}), updateUsersOfFrontend: vi.fn(async () => {}) }
vi.mock('@orvelle/lib-ipc/contracts/main.ts', () => ({ mainClient: () => ({}) }))
vi.mock('@orvelle/lib-ipc/contracts/session-api.ts', () => ({ sessionApiClient: () => session }))

const params = {
  appId: 'orvelle',
  confId: 'kitchen',
  videoServerURL: 'https://calls.example',
  configJsUrl: 'https://calls.example/config.js',
  websocketUrl: 'wss://calls.example/xmpp',
} as ConferenceOpenParams

let library: FakeLibrary
let backend: JitsiAVBackend

beforeEach(() => {
  vi.stubGlobal('window', {})
  vi.stubGlobal('localStorage', { getItem: () => null })
  vi.stubGlobal('fetch', async () => new Response("var config = { hiddenDomain: 'recorder' }"))
  provideInstallation({ on: vi.fn() }, { settings: { stunServers: '' } } as never)
  library = new FakeLibrary()
  library.devices = [
    { kind: 'audioinput', deviceId: 'default', label: '' },
    { kind: 'videoinput', deviceId: 'camera', label: '' },
  ]
  backend = new JitsiAVBackend({
    library: library.asLibrary,
    isP2pAllowed: true,
    sendToWindow: () => 'sent',
    traceStatistics: vi.fn(),
  })
})

const conference = () => library.connections[0]!.conferences[0]!

test('emits when each member starts and stops speaking', async () => {
  const levels: unknown[] = []
  backend.on('audio-volume-changed', ({ avJid, audioLevel }) => levels.push([avJid, audioLevel]))
  await backend.open('kitchen', params)
  for (const [id, level] of [
    ['ann', 0.44],
    ['bob', 0.36],
    ['bob', 0.02],
    ['ann', 0.41],
    ['ann', 0],
  ] as const) {
    conference().fire('conference.audioLevelsChanged', id, level)
  }
  expect(levels).toEqual([
    ['ann', 0.4],
    ['bob', 0.4],
    ['bob', 0],
    ['ann', 0],
  ])
})

test.each(['joining muted', 'an early mute'])('%s mutes only the first microphone', async (cause) => {
  await backend.open('kitchen', params, cause === 'joining muted')
  if (cause === 'an early mute') await backend.muteAudio()
  const microphones = [new FakeTrack('audio'), new FakeTrack('audio')]
  for (const microphone of microphones) conference().fire('conference.trackAdded', microphone as Track)
  expect(microphones.map(({ muted }) => muted)).toEqual([true, false])
})

test('a camera that is toggled before the join starts with the conference, and a removed one is released', async () => {
  await backend.toggleLocalVideo(true)
  expect(library.tracks).toEqual([])
  await backend.open('kitchen', params)
  await vi.waitUntil(() => conference().getLocalVideoTrack())

  const source = { stop: vi.fn() }
  const camera = Object.assign(new FakeTrack('video'), { getOriginalStream: () => ({ getTracks: () => [source] }) })
  conference().fire('conference.trackRemoved', camera as unknown as Track)
  expect(source.stop).toHaveBeenCalledOnce()
})

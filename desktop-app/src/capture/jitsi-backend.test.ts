import type { BackendHost } from '@orvelle/lib-conference/backend/backend-host.ts'
import type { Participant, Track } from '@orvelle/lib-conference/library/conference-library.ts'
import { powerSaveBlocker } from '@orvelle/shell/electron.ts'
import { expect, test, vi } from 'vitest'
import type { EmulatedDom } from './emulated-dom.ts'
import { JitsiBackend } from './jitsi-backend.ts'

vi.mock('@orvelle/webrtc/classes.ts', () => ({ RTCPeerConnection: {} }))
vi.mock('@orvelle/webrtc/get-user-media.ts', () => ({}))
vi.mock('@orvelle/webrtc/window-video-renderer.ts', () => ({}))
vi.mock('@orvelle/lib-ipc/contracts/main.ts', () => ({ mainClient: () => ({}) }))
vi.mock('@orvelle/lib-ipc/contracts/feature-flags.ts', () => ({
  featureFlagsClient: () => ({ getFeatureFlag: async () => false }),
}))
vi.mock('@orvelle/lib-ipc/contracts/firebase-config.ts', () => ({
  firebaseConfigClient: () => ({
    inlineControlsAreEnabled: async () => true,
    screenShareVideoConfig: async () => ({}),
  }),
}))

const reported = vi.hoisted(() => [] as unknown[])

/** The base class is shared by both conferences and has its own tests. */
vi.mock('@orvelle/lib-conference/backend/chat-backend-base.ts', () => ({
  ChatBackendBase: class {
    logger = { info() {}, warn: (text: string) => reported.push(text), error: (text: string) => reported.push(text) }
    stay = new AbortController().signal
    isJoined = true
    conference = {
      id: () => 'me',
      participants: { desktopTrackAdded: (track: Track) => reported.push(`${track.getParticipantId()} shows windows`) },
      sharing: { unshareDisplay: async () => Promise.reject(new Error('The capturer refuses')) },
    }
    sessionAPI = { setJitsiId: async (id: string) => reported.push(id), updateUsersOfFrontend: async () => {} }
    installTracer() {}
    ensureAll() {}
    async openJitsi() {}
    async leave() {}
    async onUserJoined() {}
    async selectTrackForUser() {}
    isParticipantHidden = (id: string) => id === 'recorder'
  },
}))

const backend = new JitsiBackend({} as BackendHost, { moveTo() {} } as unknown as EmulatedDom)
const reports = () => reported.splice(0)

test('the session gets our endpoint id even without a desktop track', async () => {
  await backend.open('kitchen', {} as never, { videoServerURL: 'https://calls.example' } as never)
  expect(reports()).toEqual(['me'])
})

test("desktop audio is disabled, and a recorder's video is ignored", () => {
  const sound = { enabled: true }
  const add = (id: string, type: string) =>
    backend['onTrackAdded']({
      getParticipantId: () => id,
      getType: () => type,
      isLocal: () => id === 'me',
      getId: () => id,
      getOriginalStream: () => ({ id }),
      getTrack: () => sound,
    } as unknown as Track)
  add('me', 'audio')
  expect(sound.enabled).toBe(false)
  for (const id of ['recorder', 'ann']) add(id, 'video')
  expect(reports()).toEqual(['me', 'ann shows windows'])
})

test('the display stays awake from the first member until the leave', async () => {
  const start = vi.spyOn(powerSaveBlocker, 'start')
  const stop = vi.spyOn(powerSaveBlocker, 'stop')
  for (const id of ['ann', 'bob']) await backend['onUserJoined'](id, {} as Participant)
  await backend.leave()
  await backend.leave()
  expect(start).toHaveBeenCalledOnce()
  expect(stop.mock.calls).toEqual([[start.mock.results[0]!.value]])
})

test('a share that fails is logged and not thrown', async () => {
  await backend.unshareDisplay()
  expect(reports()).toEqual(['Failed to unshare display: '])
})

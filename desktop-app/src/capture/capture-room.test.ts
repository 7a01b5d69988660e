import type { Participant } from '@orvelle/lib-conference/library/conference-library.ts'
import { fakeDeployment, openParams } from '@orvelle/lib-conference/testing/fake-deployment.ts'
import { FakeLibrary, FakeTrack } from '@orvelle/lib-conference/testing/fake-library.ts'
import { jitsiBackend } from '@orvelle/lib-ipc/contracts/jitsi-backend.ts'
import { powerSaveBlocker } from '@orvelle/shell/electron.ts'
import { expect, test, vi } from 'vitest'
import { createCaptureRoom } from './capture-room.ts'

const { session, main } = vi.hoisted(() => {
  const fake = () => ({ setVideoTrackStatus: vi.fn(), setJitsiId: vi.fn() })
  /** Every other call does nothing. */
  const client = (calls: ReturnType<typeof fake>) =>
    new Proxy(calls, { get: (_target, name) => Reflect.get(calls, name) ?? (async () => {}) })
  return { session: client(fake()), main: client(fake()) }
})
vi.mock('@orvelle/lib-ipc/contracts/session-api.ts', () => ({ sessionApiClient: () => session }))
vi.mock('@orvelle/lib-ipc/contracts/main.ts', () => ({ mainClient: () => main }))
vi.mock('@orvelle/lib-ipc/contracts/feature-flags.ts', () => ({
  featureFlagsClient: () => ({ getFeatureFlag: async () => false }),
}))
vi.mock('@orvelle/lib-ipc/contracts/firebase-config.ts', () => ({
  firebaseConfigClient: () => ({
    inlineControlsAreEnabled: async () => true,
    screenShareVideoConfig: async () => ({}),
  }),
}))
vi.mock('@orvelle/webrtc/get-user-media.ts', () => ({}))
vi.mock('@orvelle/webrtc/window-video-renderer.ts', () => ({}))

test('members who come get their windows shown, and the display stays awake until the leave', async () => {
  fakeDeployment()
  const [start, stop] = [vi.spyOn(powerSaveBlocker, 'start'), vi.spyOn(powerSaveBlocker, 'stop')]
  const library = new FakeLibrary()
  const trace = () => ({ entry: () => {}, identity: () => {} })
  const dom = { moveTo: () => {} }
  const { room, parts } = createCaptureRoom({ library: library.asLibrary, trace, dom, isP2pAllowed: true })
  for (const name of Object.keys(jitsiBackend.properties)) {
    expect
      .soft(
        parts.filter((part) => name in part),
        `owners of ${name}`,
      )
      .toHaveLength(1)
  }
  const [displays] = parts
  await displays.open('kitchen', {} as never, openParams)
  expect(session.setJitsiId.mock.calls).toEqual([['me', true]])

  const conference = library.connections[0]!.conferences[0]!
  for (const id of ['recorder', 'ann']) {
    const participant = {
      getId: () => id,
      isHidden: () => id === 'recorder',
      getIdentity: () => undefined,
      getProperty: () => undefined,
      getTracksByMediaType: () => [],
    } as unknown as Participant
    conference.participants.set(id, participant)
    conference.fire('conference.userJoined', id, participant)
    const video = Object.assign(new FakeTrack('video'), { isLocal: () => false, getParticipantId: () => id })
    conference.fire('conference.trackAdded', video)
  }
  expect(main.setVideoTrackStatus.mock.calls).toEqual([['ann', true]])
  expect(start).toHaveBeenCalledOnce()
  await room.leave()
  expect(stop.mock.calls).toEqual([[start.mock.results[0]!.value]])
})

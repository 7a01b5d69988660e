import { beforeEach, expect, test, vi } from 'vitest'
import { FakeConference, FakeLibrary } from '../testing/fake-library.ts'
import { LocalAudioManager } from './local-audio-manager.ts'

let library: FakeLibrary
let conference: FakeConference
let manager: LocalAudioManager

beforeEach(() => {
  library = new FakeLibrary()
  conference = new FakeConference()
  manager = new LocalAudioManager(library.asLibrary, conference.asLibrary)
})

test('a switch replaces the microphone and closes the previous one', async () => {
  await Promise.all([manager.useMicrophoneQueued('a'), manager.useMicrophoneQueued('b')])
  expect(library.tracks.map(({ deviceId, isLive }) => [deviceId, isLive])).toEqual([
    ['a', false],
    ['b', true],
  ])
  expect(conference.tracks).toEqual([library.tracks[1]])
  expect(manager.micDeviceId).toBe('b')
})

test.each([
  ['before the switch', () => library.tracks[0]!.mute()],
  ['during the replacement', undefined],
])('a user who mutes %s stays muted', async (_when, muteFirst) => {
  await manager.useMicrophoneQueued('a')
  await muteFirst?.()
  const replaceTrack = conference.replaceTrack.bind(conference)
  vi.spyOn(conference, 'replaceTrack').mockImplementation(async (former, next) => {
    await replaceTrack(former, next)
    if (!muteFirst) await former?.mute()
  })
  await manager.useMicrophoneQueued('b')
  expect(library.tracks[1]!.muted).toBe(true)
})

test.each([true, false])(
  'a microphone that returns after the only one was unplugged keeps muted = %s',
  async (isMuted) => {
    await manager.useMicrophoneQueued('a')
    if (isMuted) await library.tracks[0]!.mute()
    await manager.removeMicrophone()
    await manager.useMicrophoneQueued('a')
    expect(library.tracks[1]!.muted).toBe(isMuted)
  },
)

test('an unusable microphone is closed again, and the previous one stays', async () => {
  await manager.useMicrophoneQueued('a')
  const failed = vi.fn()
  manager.on('track-error', failed)
  vi.spyOn(conference, 'replaceTrack').mockRejectedValue(new Error('refused'))
  await manager.useMicrophoneQueued('b')
  expect(library.tracks.map(({ isLive }) => isLive)).toEqual([true, false])
  expect([manager.micDeviceId, failed.mock.calls.length]).toEqual(['a', 1])
})

test('the source of a microphone is stopped even if the library fails to dispose of it', async () => {
  await manager.useMicrophoneQueued('a')
  const [former] = library.tracks
  Object.assign(former!, { dispose: () => Promise.reject(new Error('setEffect already in progress!')) })
  await manager.useMicrophoneQueued('b')
  expect(former!.isLive).toBe(false)
})

test('a microphone that opens after the release is closed', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const switching = manager.useMicrophoneQueued('a')
  await manager.release()
  resolve()
  await switching
  expect(library.tracks.map(({ isLive }) => isLive)).toEqual([false])
})

test('after eleven failures the microphone counts as broken until a switch to it succeeds', async () => {
  const events: string[] = []
  manager.on('track-error', () => events.push('error'))
  manager.on('max-retries-reached', () => events.push('broken'))
  await manager.useMicrophoneQueued('a')
  const fail = () => library.tracks.at(-1)!.fire('track.no_data_from_source', true)
  for (let count = 0; count < 13; count++) fail()
  library.tracks.at(-1)!.fire('track.no_data_from_source', false)
  expect(events).toEqual([...Array<string>(11).fill('error'), 'broken', 'broken'])
  await manager.useMicrophoneQueued('a')
  fail()
  expect(events.at(-1)).toBe('error')
})

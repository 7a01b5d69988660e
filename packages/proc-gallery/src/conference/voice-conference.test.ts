import type { Participant, Track } from '@orvelle/lib-conference/library/conference-library.ts'
import { fakeDeployment, openParams } from '@orvelle/lib-conference/testing/fake-deployment.ts'
import { FakeLibrary, FakeTrack } from '@orvelle/lib-conference/testing/fake-library.ts'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { createVoiceConference, type VoiceConference } from './voice-conference.ts'

const session = vi.hoisted(() => new Proxy({} as Record<string, () => Promise<void>>, { get: () => async () => {} }))
vi.mock('@orvelle/lib-ipc/contracts/session-api.ts', () => ({ sessionApiClient: () => session }))

let library: FakeLibrary
let voice: VoiceConference

beforeEach(() => {
  fakeDeployment()
  vi.stubGlobal('localStorage', { getItem: () => null })
  library = new FakeLibrary()
  library.devices = [
    { kind: 'audioinput', deviceId: 'default', label: '' },
    { kind: 'videoinput', deviceId: 'camera', label: '' },
  ]
  const trace = () => ({ entry: () => {}, identity: () => {} })
  voice = createVoiceConference({ library: library.asLibrary, trace, isP2pAllowed: Promise.resolve(true) })
})

const conference = () => library.connections[0]!.conferences[0]!
async function muteInMixer() {
  const { source } = library.tracks[0]!
  source.muted = true
  source.dispatchEvent(new Event('mute'))
}

test('emits when each member starts and stops speaking', async () => {
  const levels: unknown[] = []
  voice.streams.events.on('audio-volume-changed', ({ avJid, audioLevel }) => levels.push([avJid, audioLevel]))
  await voice.open('kitchen', openParams)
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

test.each(['joining muted', 'an early mute'])('%s mutes the microphone before anybody hears it', async (cause) => {
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const opened = voice.open('kitchen', openParams, cause === 'joining muted')
  if (cause === 'an early mute') await voice.microphone.muteAudio()
  resolve()
  await opened
  expect(conference().getLocalAudioTrack()?.isMuted()).toBe(true)
})

test.each<[string, (lose: () => Promise<void>) => unknown, boolean]>([
  ['is on as before', (lose) => lose(), false],
  ['stays muted', (lose) => voice.microphone.muteAudio().then(lose), true],
  ['is muted by a click in between', (lose) => lose().then(() => voice.microphone.muteAudio()), true],
  ["is muted if it was so in the system's mixer", (lose) => muteInMixer().then(lose), true],
])('when a call goes on in another conference, the microphone %s', async (_how, act, isMuted) => {
  await voice.open('kitchen', openParams)
  await act(() => voice.room.leave(true))
  await voice.open('kitchen', openParams)
  expect(library.connections[1]!.conferences[0]!.getLocalAudioTrack()?.isMuted()).toBe(isMuted)
})

test.each([
  { lostSeconds: 9, isNewConference: false, isOff: false },
  { lostSeconds: 9, isNewConference: true, isOff: false },
  { lostSeconds: 12, isNewConference: false, isOff: true },
  { lostSeconds: 12, isNewConference: true, isOff: true },
])('after a loss, microphone and camera are as before or off: %o', async ({ lostSeconds, isNewConference, isOff }) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await voice.open('kitchen', openParams)
  await voice.camera.toggleLocalVideo(true)
  conference().lastPacketAt = performance.now()
  await vi.advanceTimersByTimeAsync(1000)
  if (isNewConference) await voice.room.leave(true)
  await vi.advanceTimersByTimeAsync((lostSeconds - 1) * 1000)
  expect(await voice.contact.isLossBrief()).toBe(!isOff)
  if (isNewConference) await voice.open('kitchen', openParams)
  await vi.advanceTimersByTimeAsync(0)
  const { tracks } = library.connections.at(-1)!.conferences[0]!
  const areOff = Object.fromEntries(tracks.map((track) => [track.getType(), track.isMuted()]))
  expect(areOff).toEqual(isOff && isNewConference ? { audio: true } : { audio: isOff, video: isOff })
})

const turnOn = () => Promise.all([voice.microphone.unmuteAudio(), voice.camera.toggleLocalVideo(true)])

test.each<[string, number, () => unknown, number]>([
  ['the user has turned them on during it', 11, turnOn, 1],
  ['the clock was set back during it', 5, () => vi.setSystemTime(Date.now() - 60_000), 7],
  ['the machine has slept', 1, () => vi.setSystemTime(Date.now() + 60_000), 1],
])('after a long loss, microphone and camera are also off if %s', async (_what, secondsBefore, act, secondsAfter) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await voice.open('kitchen', openParams)
  await voice.camera.toggleLocalVideo(true)
  conference().lastPacketAt = performance.now()
  await vi.advanceTimersByTimeAsync(secondsBefore * 1000)
  await act()
  await vi.advanceTimersByTimeAsync(secondsAfter * 1000)
  conference().lastPacketAt = performance.now()
  await vi.advanceTimersByTimeAsync(1000)
  expect(conference().tracks.map((track) => track.isMuted())).toEqual([true, true])
})

test('a user who waits for others keeps the microphone on, however late the link comes, and where the server ends it', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await voice.open('kitchen', openParams)
  const sessions = vi.spyOn(conference(), '_getMediaSessions').mockReturnValue([])
  await vi.advanceTimersByTimeAsync(1000)
  sessions.mockRestore()
  await vi.advanceTimersByTimeAsync(20_000)
  conference().lastPacketAt = performance.now()
  await vi.advanceTimersByTimeAsync(1000)
  vi.spyOn(conference(), '_getMediaSessions').mockReturnValue([])
  await vi.advanceTimersByTimeAsync(20_000)
  expect(conference().getLocalAudioTrack()?.isMuted()).toBe(false)
})

test('a camera that is toggled before the join starts with the conference, and a removed one is released', async () => {
  await voice.camera.toggleLocalVideo(true)
  expect(library.tracks).toEqual([])
  await voice.open('kitchen', openParams)
  await vi.waitUntil(() => conference().getLocalVideoTrack())

  const source = { stop: vi.fn() }
  const camera = Object.assign(new FakeTrack('video'), { getOriginalStream: () => ({ getTracks: () => [source] }) })
  conference().fire('conference.trackRemoved', camera as unknown as Track)
  expect(source.stop).toHaveBeenCalledOnce()
})

test.each(['before the join', 'while the camera opens'])('a second click %s takes the camera back', async (when) => {
  const shown: boolean[] = []
  voice.camera.events.on('camera-awaited', (isAwaited) => shown.push(isAwaited))
  await voice.camera.toggleLocalVideo(true)
  if (when === 'before the join') await voice.camera.toggleLocalVideo(false)
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const opened = voice.open('kitchen', openParams)
  await vi.waitUntil(() => voice.room.joined)
  if (when === 'while the camera opens') await voice.camera.toggleLocalVideo(false)
  resolve()
  await opened
  await vi.waitUntil(() => conference().getLocalVideoTrack()?.isMuted() ?? when === 'before the join')
  expect(shown).toEqual([true, false])
})

test('a camera that opens while the conference is lost opens in the next one', async () => {
  const shown: boolean[] = []
  voice.camera.events.on('camera-awaited', (isAwaited) => shown.push(isAwaited))
  await voice.open('kitchen', openParams)
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const toggled = voice.camera.toggleLocalVideo(true)
  await voice.room.leave(true)
  resolve()
  await toggled
  await voice.open('kitchen', openParams)
  await vi.waitUntil(() => library.connections[1]!.conferences[0]!.getLocalVideoTrack())
  expect(shown).toEqual([true])
  expect(library.tracks.filter(({ type, isLive }) => type === 'video' && isLive)).toHaveLength(1)
})

test("a member's camera that goes off while the call has no track of it is reported", async () => {
  const changes: unknown[] = []
  voice.streams.events.on('video-mute-changed', ({ avJid, enabled }) => changes.push([avJid, enabled]))
  await voice.open('kitchen', openParams)
  const tracks = { ann: [], bob: [new FakeTrack('video')] }
  for (const [id, its] of Object.entries(tracks)) {
    conference().participants.set(id, { getTracksByMediaType: () => its } as unknown as Participant)
    for (const value of ['false', 'true']) conference().onPresence({ value }, id)
  }
  expect(changes).toEqual([['ann', false]])
})

test('the own microphone is shown as soon as it is sent', async () => {
  const shown: boolean[] = []
  voice.streams.events.on('audio-mute-changed', ({ local, enabled }) => local && shown.push(enabled))
  await voice.open('kitchen', openParams)
  conference().fire('conference.trackAdded', new FakeTrack('audio'))
  expect(shown).toEqual([true])
})

test("a member's voice is reported, and a recorder's is not", async () => {
  const heard: unknown[] = []
  voice.streams.events.on('audio-stream', ({ avJid, action }) => heard.push([avJid, action]))
  await voice.open('kitchen', openParams)
  for (const id of ['recorder', 'ann']) {
    const participant = { isHidden: () => id === 'recorder', getIdentity: () => undefined } as unknown as Participant
    conference().participants.set(id, participant)
    const track = Object.assign(new FakeTrack('audio'), { isLocal: () => false, getParticipantId: () => id })
    conference().fire('conference.trackAdded', track)
    conference().fire('conference.trackRemoved', track)
  }
  expect(heard).toEqual([
    ['ann', 'added'],
    ['ann', 'removed'],
  ])
})

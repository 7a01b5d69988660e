import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PartsRoom } from '../joined-conference.ts'
import type { TrackEffect } from '../library/conference-library.ts'
import { FakeLibrary, type FakeTrack } from '../testing/fake-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { Camera } from './camera.ts'

let library: FakeLibrary
let joined: ReturnType<typeof joinedRoom>
let camera: Camera

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.stubGlobal('localStorage', { getItem: () => null })
  library = new FakeLibrary()
  library.devices = [device('cam')]
  joined = joinedRoom()
  camera = new Camera(joined.room, library.asLibrary)
})
afterEach(() => vi.useRealTimers())

const device = (deviceId: string) => ({ kind: 'videoinput' as const, deviceId, label: deviceId })
const states = () => library.tracks.map(({ deviceId, isLive, muted }) => [deviceId, isLive, muted])

test('an unusable camera is reported and closed, and a leave closes the one in use', async () => {
  const failed = vi.fn()
  camera.events.on('camera-failed', failed)
  vi.spyOn(joined.conference, 'addTrack').mockRejectedValueOnce(new Error('refused'))
  await camera.toggleLocalVideo(true)
  await camera.toggleLocalVideo(true)
  expect(failed).toHaveBeenCalledOnce()
  expect(states()).toEqual([
    ['cam', false, false],
    ['cam', true, false],
  ])
  joined.scope.end()
  expect(library.tracks.map(({ isLive }) => isLive)).toEqual([false, false])
})

test('a camera that hangs is given up with a notice, and closed if it opens after all', async () => {
  const failed = vi.fn()
  camera.events.on('camera-failed', failed)
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const opened = camera.toggleLocalVideo(true)
  await vi.advanceTimersByTimeAsync(30_000)
  await opened
  expect(failed).toHaveBeenCalledOnce()
  resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(states()).toEqual([['cam', false, false]])
})

test.each([
  ['there is another one', 'other'],
  ['it works again', 'cam'],
])('a camera that was unplugged or has failed is off, and the button works: %s', async (_case, next) => {
  const failed = vi.fn()
  camera.events.on('camera-failed', failed)
  await camera.toggleLocalVideo(true)
  library.tracks[0]!.fire('track.stopped')
  await vi.advanceTimersByTimeAsync(0)
  expect(failed).toHaveBeenCalledOnce()
  expect(states()).toEqual([['cam', false, false]])
  library.devices = [device(next)]
  await camera.toggleLocalVideo(true)
  expect(states().slice(1)).toEqual([[next, true, false]])
})

test.each(['for the first time', 'again'])(
  'a camera that opens %s is shown as on, and not sent if that is taken back',
  async (time) => {
    if (time === 'again') for (const isOn of [true, false]) await camera.toggleLocalVideo(isOn)
    const { promise, resolve } = Promise.withResolvers<void>()
    library.opening = promise
    const shown: boolean[] = []
    camera.events.on('camera-awaited', (isAwaited) => shown.push(isAwaited))
    const sent: boolean[] = []
    const { conference } = joined
    vi.spyOn(conference, 'addTrack').mockImplementation(async (track) => void sent.push(!track.isMuted()))
    vi.spyOn(conference, 'replaceTrack').mockImplementation(async (_former, track) => void sent.push(!track.isMuted()))
    const opened = camera.toggleLocalVideo(true)
    await camera.toggleLocalVideo(false)
    resolve()
    await opened
    expect(sent).toEqual([false])
    expect(shown).toEqual([true, false])
  },
)

test('a camera that is being turned off is shown as off when its conference is lost', async () => {
  await camera.toggleLocalVideo(true)
  const shown = vi.fn()
  camera.events.on('camera-awaited', shown)
  vi.spyOn(library.tracks[0]!, 'mute').mockReturnValue(new Promise(() => {}))
  void camera.toggleLocalVideo(false)
  expect(shown).not.toHaveBeenCalled() // The others may still see the user.
  joined.scope.end()
  expect(shown).toHaveBeenLastCalledWith(false)
})

test('a camera that has gone while it was off is replaced by another one', async () => {
  await camera.toggleLocalVideo(true)
  await camera.toggleLocalVideo(false)
  library.devices = [device('other')]
  await camera.toggleLocalVideo(true)
  expect(states()).toContainEqual(['other', true, false])
})

test('another camera is on or off like the one before, also when that changes while it opens', async () => {
  // A camera that is no longer sent counts as off.
  vi.spyOn(joined.conference, 'replaceTrack').mockImplementation(async (former) => former!.mute())
  await camera.toggleLocalVideo(true)
  await camera.changeCamera('second')
  expect(states().at(-1)).toEqual(['second', true, false])
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const changed = camera.changeCamera('other')
  await camera.toggleLocalVideo(false)
  resolve()
  await changed
  expect(states().at(-1)).toEqual(['other', true, true])
})

test.each<[string, (track: FakeTrack) => unknown]>([
  ['is turned off by the next click', (track) => ((track.muted = false), camera.toggleLocalVideo(false))],
  ['is not turned on for ever if it stays dark', () => {}],
])('a camera that is turned on again while it is being added %s', async (_case, turnOn) => {
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  vi.spyOn(joined.conference, 'addTrack').mockImplementation(async () => {
    const track = library.tracks[0]!
    vi.spyOn(track, 'unmute').mockImplementation(async () => void (await turnOn(track)))
    await camera.toggleLocalVideo(true)
  })
  const opened = camera.toggleLocalVideo(true)
  await camera.toggleLocalVideo(false)
  resolve()
  await opened
  expect(library.tracks[0]!.unmute).toHaveBeenCalledOnce()
  expect(states()).toEqual([['cam', true, true]])
})

test('a picture is blurred from its start when the user has asked for that during the join', async () => {
  vi.spyOn(console, 'warn').mockReturnValue()
  let onJoined: Parameters<PartsRoom['onJoined']>[0]
  const room: PartsRoom = { ...joined.room, joined: undefined, onJoined: (listener) => void (onJoined = listener) }
  const joining = new Camera(room, library.asLibrary, () => ({ stopEffect() {} }) as TrackEffect)
  await joining.setUseBackgroundBlurring(true)
  Object.assign(room, { joined: joined.room.joined })
  await onJoined!(joined.room.joined!)
  await joining.toggleLocalVideo(true)
  expect(library.tracks.map(({ effectsSet }) => effectsSet)).toEqual([1])
})

test('a picture is also blurred when the user asks for that while the first camera is being added', async () => {
  const blurring = new Camera(joined.room, library.asLibrary, () => ({ stopEffect() {} }) as TrackEffect)
  vi.spyOn(joined.conference, 'addTrack').mockImplementation(async () => {
    void blurring.setUseBackgroundBlurring(true)
  })
  await blurring.toggleLocalVideo(true)
  await vi.waitFor(() => expect(library.tracks.at(-1)!.effectsSet).toBe(1))
})

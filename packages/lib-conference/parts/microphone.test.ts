import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { NoiseSuppression } from '../effects/media-effects.ts'
import { FakeLibrary } from '../testing/fake-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { Microphone } from './microphone.ts'

let library: FakeLibrary
let joined: ReturnType<typeof joinedRoom>
let microphone: Microphone
const suppression = { destroy: vi.fn(async () => {}) }

beforeEach(() => {
  vi.spyOn(console, 'error').mockReturnValue()
  library = new FakeLibrary()
  joined = joinedRoom({ useNoiseReduction: true })
  microphone = new Microphone(joined.room, library.asLibrary, () => suppression as unknown as NoiseSuppression)
})

const open = (deviceId: string) => microphone.changeMicrophone(deviceId)

test('a switch replaces the microphone and closes the previous one', async () => {
  await Promise.all([open('a'), open('b')])
  expect(library.tracks.map(({ deviceId, isLive, effectsSet }) => [deviceId, isLive, effectsSet])).toEqual([
    ['a', false, 1],
    ['b', true, 1],
  ])
  expect(joined.conference.tracks).toEqual([library.tracks[1]])
})

test.each([true, false])(
  'a click before or during a switch applies to the next microphone: muted = %s',
  async (isMuted) => {
    await microphone.setMuted(isMuted)
    await open('a')
    expect(library.tracks[0]!.muted).toBe(isMuted)

    const { conference } = joined
    const replaceTrack = conference.replaceTrack.bind(conference)
    vi.spyOn(conference, 'replaceTrack').mockImplementation(async (former, next) => {
      await replaceTrack(former, next)
      await microphone.setMuted(!isMuted)
    })
    await open('b')
    expect(library.tracks[1]!.muted).toBe(!isMuted)
  },
)

test.each(['lost', 'not there'])(
  'a microphone that was %s starts muted, as the window shows it, whatever was clicked meanwhile',
  async (reason) => {
    if (reason === 'lost') {
      await open('a')
      await microphone.turnOff()
    } else {
      library.opening = Promise.reject(new DOMException('Requested device not found', 'NotFoundError'))
      await microphone.changeMicrophone()
      library.opening = Promise.resolve()
    }
    await microphone.unmuteAudio()
    await open('a')
    expect(library.tracks.at(-1)!.muted).toBe(true)
    await microphone.unmuteAudio()
    expect(library.tracks.at(-1)!.muted).toBe(false)
  },
)

test('a microphone that hangs is given up with a notice, and opens muted once it works', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const failed = vi.fn()
  microphone.events.on('microphone-failed', failed)
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const opened = open('a')
  await vi.advanceTimersByTimeAsync(30_000)
  await opened
  expect(failed).toHaveBeenCalledOnce()
  await microphone.unmuteAudio()
  expect(failed).toHaveBeenCalledTimes(2)
  resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(library.tracks.map(({ isLive, muted }) => [isLive, muted])).toEqual([
    [false, false],
    [true, true],
  ])
})

test('an unusable microphone is closed again, and the previous one stays', async () => {
  await open('a')
  const failed = vi.fn()
  microphone.events.on('track-error', failed)
  vi.spyOn(joined.conference, 'replaceTrack').mockRejectedValue(new Error('refused'))
  await open('b')
  expect(library.tracks.map(({ isLive, effectsSet }) => [isLive, effectsSet])).toEqual([
    [true, 1],
    [false, 0],
  ])
  expect(failed).toHaveBeenCalledOnce()
})

test('the source of a microphone is stopped even if the library fails to dispose of it', async () => {
  await open('a')
  const [former] = library.tracks
  Object.assign(former!, { dispose: () => Promise.reject(new Error('setEffect already in progress!')) })
  await open('b')
  expect(former!.isLive).toBe(false)
})

test('a leave closes the microphone, also one that is still opening, and ends the noise suppression', async () => {
  await open('a')
  const { promise, resolve } = Promise.withResolvers<void>()
  library.opening = promise
  const switching = open('b')
  joined.scope.end()
  resolve()
  await switching
  expect(library.tracks.map(({ isLive }) => isLive)).toEqual([false, false])
  await expect.poll(() => suppression.destroy).toHaveBeenCalled()
})

test('after eleven failures the microphone counts as broken until a switch to it succeeds', async () => {
  const failed = vi.fn()
  microphone.events.on('track-error', failed)
  await open('a')
  const fail = () => library.tracks.at(-1)!.fire('track.no_data_from_source', true)
  for (let count = 0; count < 13; count++) fail()
  library.tracks.at(-1)!.fire('track.no_data_from_source', false)
  expect(failed).toHaveBeenCalledTimes(11)
  await open('a')
  fail()
  expect(failed).toHaveBeenCalledTimes(12)
})

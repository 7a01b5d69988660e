import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FakeLibrary, type FakeTrack } from '../testing/fake-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { assessMicrophone, chooseMicrophone } from './choose-microphone.ts'
import { Microphone } from './microphone.ts'

const device = (deviceId: string, label = deviceId) => ({ kind: 'audioinput' as const, deviceId, label })

test.each([
  ['the same', [device('a')], device('a'), undefined, 'keep'],
  ['it has gone', [device('b')], device('a'), undefined, 'mic disconnected'],
  ['the only one has gone', [], device('a'), undefined, 'mic disconnected'],
  ['none before, one now', [device('a')], undefined, undefined, 'mic connected'],
  ['none at all', [], undefined, undefined, 'keep'],
  ['the default has moved', [device('default', 'Dock')], device('default', 'Desk'), undefined, 'default mic changed'],
  ['the preferred one is back', [device('a'), device('best')], device('a'), 'best', 'preferred mic is back'],
])('microphone: %s', (_what, devices, current, preferred, assessment) => {
  expect(assessMicrophone(devices, current, preferred)).toBe(assessment)
})

let library: FakeLibrary
beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockReturnValue()
  vi.stubGlobal('localStorage', { getItem: () => null })
  library = new FakeLibrary()
})
afterEach(() => vi.useRealTimers())

async function start(joined = joinedRoom()) {
  chooseMicrophone(joined.room, library.asLibrary, new Microphone(joined.room, library.asLibrary))
  await joined.started()
}
const openDevices = () => library.tracks.filter(({ isLive }) => isLive).map(({ deviceId }) => deviceId)

test('a microphone that is unplugged is replaced, and a broken one at the start as well', async () => {
  library.devices = [device('broken'), device('default')]
  const joined = joinedRoom()
  vi.spyOn(joined.conference, 'replaceTrack').mockRejectedValueOnce(new Error('broken'))
  await start(joined)
  await vi.advanceTimersByTimeAsync(500)
  expect(openDevices()).toEqual(['default'])

  library.changeDevices([])
  library.changeDevices([device('other')])
  await vi.advanceTimersByTimeAsync(300)
  expect(openDevices()).toEqual(['other'])
})

test("who is muted in the system's mixer is muted as soon as a device comes or goes", async () => {
  library.devices = [device('default')]
  await start()
  const [{ source }] = library.tracks as [FakeTrack]
  source.muted = true
  source.dispatchEvent(new Event('mute'))
  library.changeDevices([device('default'), device('headset')])
  expect(library.tracks).toMatchObject([{ muted: true }])
})

import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { FakeLibrary } from '../testing/fake-library.ts'
import { joinedRoom } from '../testing/joined-room.ts'
import { Speakers } from './speakers.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('localStorage', { getItem: () => 'headset' })
})
afterEach(() => vi.useRealTimers())

const device = (deviceId: string, label = deviceId) => ({ kind: 'audiooutput' as const, deviceId, label })

const box = device('box', 'Built-in')
const headset = device('headset')
const desktop = device('default')

test.each([
  [
    'is unplugged and plugged in again',
    [headset],
    [
      [device('screen'), box],
      [box, headset],
    ],
    [undefined, 'box', 'headset'],
  ],
  ['is switched on after the join', [box], [[box, headset]], [undefined, 'headset']],
  ['is elsewhere', [desktop], [[desktop, box]], [undefined, 'default']],
])('the voices follow the headset, and without it the desktop: it %s', async (_case, atJoin, changes, expected) => {
  const library = new FakeLibrary()
  library.devices = atJoin
  const used: unknown[] = []
  const { room } = joinedRoom()
  const speakers = new Speakers(
    { ...room, onJoined: (listener) => setTimeout(() => room.onJoined(listener)) },
    library.asLibrary,
  )
  speakers.events.on('speakers-changed', (deviceId) => used.push(deviceId))
  await vi.advanceTimersByTimeAsync(0)
  for (const devices of changes) {
    library.changeDevices(devices)
    vi.advanceTimersByTime(300)
  }
  expect(used).toEqual(expected)
})

test('a user who has joined without speakers is told of the first ones, with which the voices must begin anew', async () => {
  const library = new FakeLibrary()
  const listed: boolean[] = []
  const speakers = new Speakers(joinedRoom().room, library.asLibrary)
  speakers.events.on('speakers-listed', (areThereAny) => listed.push(areThereAny))
  await vi.advanceTimersByTimeAsync(0)
  library.changeDevices([desktop])
  vi.advanceTimersByTime(300)
  expect(listed).toEqual([false, true])
})

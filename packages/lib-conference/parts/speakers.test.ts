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

test('the voices follow a headset that is unplugged and plugged in again', async () => {
  const library = new FakeLibrary()
  const used: unknown[] = []
  const { room } = joinedRoom()
  const speakers = new Speakers(
    { ...room, onJoined: (listener) => setTimeout(() => room.onJoined(listener)) },
    library.asLibrary,
  )
  speakers.events.on('speakers-changed', (deviceId) => used.push(deviceId))
  vi.advanceTimersByTime(0)
  for (const devices of [
    [device('screen'), device('box', 'Built-in')],
    [device('box', 'Built-in'), device('headset')],
  ]) {
    library.changeDevices(devices)
    vi.advanceTimersByTime(300)
  }
  expect(used).toEqual(['headset', 'box', 'headset'])
})

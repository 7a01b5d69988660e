import type { Main } from '@orvelle/lib-ipc/contracts/main.ts'
import type { Client } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { Participant } from '../library/conference-library.ts'
import { FakeConference, FakeLibrary } from '../testing/fake-library.ts'
import type { ConferenceSetup } from './conference-setup.ts'
import { Conference } from './conference.ts'
import type { MediaEffects } from './media-effects.ts'

const main = { receiveFromDataChannel: vi.fn(async () => {}), receiveChatMessage: vi.fn(async () => {}) }
let library: FakeLibrary
let room: FakeConference
let conference: Conference

function makeConference(devices: ('audio' | 'desktop')[] = [], setup: Partial<ConferenceSetup> = {}): Conference {
  return new Conference({
    library: library.asLibrary,
    jitsiConference: room.asLibrary,
    mainWebContentsProxy: main as unknown as Client<Main>,
    roomName: 'room',
    devices,
    role: 'av-backend',
    useNoiseReduction: false,
    useBackgroundBlurring: false,
    ...setup,
  })
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('localStorage', { getItem: () => null })
  library = new FakeLibrary()
  room = new FakeConference()
  conference = makeConference()
})
afterEach(() => vi.useRealTimers())

test('a conference can be joined only once', async () => {
  await conference.join()
  await expect(conference.join()).rejects.toBe('Attempt to join a previously used conference')
  expect(conference.isJoined).toBe(true)
  const unused = makeConference()
  await unused.leave()
  await expect(unused.join()).rejects.toBe('Attempt to join a previously used conference')
})

test('a refused join fails with its reason', async () => {
  room = new FakeConference(new Promise(() => {}))
  conference = makeConference()
  const joined = conference.join()
  room.fire('conference.failed', 'conference.notAllowed')
  await expect(joined).rejects.toBe('conference.notAllowed')
  expect(room.listenerCount).toBe(0)
})

test('a refused chat message does not end the conference', async () => {
  await conference.join()
  room.fire('conference.error', 'conference.chatError')
  expect(conference.isJoined).toBe(true)
})

test('a leave that hangs ends after five seconds', async () => {
  await conference.join()
  vi.spyOn(room, 'leave').mockReturnValue(new Promise(() => {}))
  const left = conference.leave()
  await vi.advanceTimersByTimeAsync(5000)
  await left
  expect(conference.isJoined).toBe(false)
})

test('messages carry the endpoint that sent them, and invalid ones are dropped', async () => {
  await conference.join()
  const sender = { getId: () => 'her' } as Participant
  const msgPayload = { event: 'PING', id: 1, date1: 5 }
  for (const message of [
    { from: 'him', msgPayload },
    { msgPayload: { event: 'PING' } },
    { msgPayload: null },
    null,
    'text',
    5,
  ]) {
    room.fire('conference.endpoint_message_received', sender, message)
  }
  expect(main.receiveFromDataChannel.mock.calls).toEqual([[{ from: 'her', msgPayload }]])
})

test('messages wait for the bridge channel to open', async () => {
  await conference.join()
  conference.notifyStreamPublishFailed('her')
  expect(room.sent).toEqual([])
  room.fire('conference.dataChannelOpened')
  conference.notifyStreamPublishFailed('him')
  expect(room.sent).toMatchObject([{ to: 'her' }, { to: 'him' }])
})

test('transcribed speech is not logged', async () => {
  const log = vi.spyOn(console, 'info').mockReturnValue()
  await conference.join()
  const speech = { event: 'SPEECH', is_interim: false, transcript: ['secret'], participant: { name: 'Ann', id: 'her' } }
  room.fire('conference.endpoint_message_received', {} as Participant, speech)
  expect(JSON.stringify(log.mock.calls)).toMatch(/"endpointId":"her"/)
  expect(JSON.stringify(log.mock.calls)).not.toMatch(/secret|Ann/)
})

const device = (kind: MediaDeviceKind, deviceId: string) => ({ kind, deviceId, label: deviceId })
const openDevices = () => library.tracks.filter(({ isLive }) => isLive).map(({ deviceId }) => deviceId)

test('when a dock with microphone and camera is unplugged, both are replaced at once', async () => {
  library.devices = [device('audioinput', 'dock mic'), device('videoinput', 'dock cam')]
  conference = makeConference(['audio'])
  await conference.join()
  await conference.devices.camera.toggleLocalVideo(true)
  expect(openDevices()).toEqual(['dock mic', 'dock cam'])

  library.devices = [device('audioinput', 'mic'), device('videoinput', 'cam')]
  conference.devices.fallback.onDeviceListChanged([])
  conference.devices.fallback.onDeviceListChanged(library.devices)
  await vi.advanceTimersByTimeAsync(300)
  expect(openDevices()).toContain('mic')
  expect(library.tracks.filter(({ deviceId }) => deviceId === 'cam')).toMatchObject([{ muted: true }])
})

test('a microphone that stays after a failed switch does not get the noise suppression again', async () => {
  library.devices = [device('audioinput', 'default')]
  const effects = { createNoiseSuppression: () => ({}) } as MediaEffects
  conference = makeConference(['audio'], { effects, useNoiseReduction: true })
  await conference.join()
  vi.spyOn(room, 'replaceTrack').mockRejectedValueOnce(new Error('broken'))
  await conference.devices.useMicrophone('broken')
  expect(library.tracks[0]).toMatchObject({ isLive: true, effectsSet: 1 })
})

test('a message that the server would close the channel on is not sent', async () => {
  await conference.join()
  room.fire('conference.dataChannelOpened')
  const send = (text: string) => conference.sendDataChannelMessage('', { text } as never)
  send('x'.repeat(1_000_000))
  send('ä'.repeat(2_500_000))
  expect(room.sent).toHaveLength(1)
})

test('joining with a broken microphone falls back to another one', async () => {
  library.devices = [device('audioinput', 'broken'), device('audioinput', 'default')]
  vi.spyOn(room, 'replaceTrack').mockRejectedValueOnce(new Error('broken'))
  conference = makeConference(['audio'])
  await conference.join()
  await vi.advanceTimersByTimeAsync(0)
  expect(openDevices()).toEqual(['default'])
})

test('an unusable camera is closed, and a leave closes all devices', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  library.devices = [device('audioinput', 'mic'), device('videoinput', 'cam')]
  conference = makeConference(['audio'])
  await conference.join()
  vi.spyOn(room, 'addTrack').mockRejectedValueOnce(new Error('refused'))
  await conference.devices.camera.toggleLocalVideo(true)
  expect(openDevices()).toEqual(['mic'])
  await conference.devices.camera.toggleLocalVideo(true)
  expect(openDevices()).toEqual(['mic', 'cam'])
  await conference.leave()
  expect(openDevices()).toEqual([])
  expect(vi.getTimerCount()).toBe(0)
})

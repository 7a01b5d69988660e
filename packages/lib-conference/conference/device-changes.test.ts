import { expect, test } from 'vitest'
import { type Device, hasDeviceListChangedMeaningfully, assessDeviceChange } from './device-changes.ts'

const microphone = (deviceId: string, label = deviceId): Device => ({ kind: 'audioinput', deviceId, label })
const others: Device[] = [
  { kind: 'videoinput', deviceId: 'cam', label: 'cam' },
  { kind: 'audiooutput', deviceId: 'box', label: 'box' },
]

test.each<[string, Device[] | undefined, Device[], boolean]>([
  ['the first list', undefined, [], true],
  ['another order', [microphone('a'), microphone('b')], [microphone('b'), microphone('a')], false],
  ['a camera less', [microphone('a'), ...others], [microphone('a')], false],
  ['a microphone more', [microphone('a')], [microphone('a'), microphone('b')], true],
  ['a moved default', [microphone('default', 'Desk')], [microphone('default', 'Dock')], true],
])('%s matters: %s → %s is %s', (_what, previous, next, isMeaningful) => {
  expect(hasDeviceListChangedMeaningfully(previous, next)).toBe(isMeaningful)
})

test.each([
  ['the same', [microphone('a')], { microphone: microphone('a') }, 'keep'],
  ['it has gone', [microphone('b')], { microphone: microphone('a') }, 'mic disconnected'],
  ['the only one has gone', [], { microphone: microphone('a') }, 'mic disconnected'],
  ['none before, one now', [microphone('a')], {}, 'mic disconnected'],
  ['none at all', [], {}, 'keep'],
  [
    'the default has moved',
    [microphone('default', 'Dock')],
    { microphone: microphone('default', 'Desk') },
    'default mic changed',
  ],
  [
    'the preferred one is back',
    [microphone('a'), microphone('best')],
    { microphone: microphone('a'), preferredMicrophoneId: 'best' },
    'preferred mic is back',
  ],
])('microphone: %s', (_what, devices, inUse, judgement) => {
  expect(assessDeviceChange(devices, inUse).microphone).toBe(judgement)
})

test('a removed camera or speaker is reported', () => {
  const inUse = { cameraId: 'cam', speakerId: 'box' }
  expect(assessDeviceChange(others, inUse)).toMatchObject({ isCameraGone: false, areSpeakersGone: false })
  expect(assessDeviceChange([], inUse)).toMatchObject({ isCameraGone: true, areSpeakersGone: true })
})

// @vitest-environment jsdom
import { beforeEach, expect, test, vi } from 'vitest'
import { readInstallationSettings } from '../settings/installation-settings.ts'
import { FeatureFlagsService } from './feature-flags-service.ts'
import { featureFlagDefaults } from './feature-flags.ts'
import { getHideFeedbackDialogUntil, setHideFeedbackDialog } from './feedback-dialog.ts'
import { getPreferredDevices, setPreferredCamera } from './preferred-devices.ts'
import { selectDevice } from './select-device.ts'

beforeEach(() => localStorage.clear())

test('a preferred device is remembered until it is cleared', () => {
  setPreferredCamera('c1')
  expect(getPreferredDevices().cameraDeviceId).toBe('c1')
  setPreferredCamera(null)
  expect(getPreferredDevices().cameraDeviceId).toBeUndefined()
})

const camera = (deviceId: string, label = '') => ({ deviceId, label, kind: 'videoinput' as const })
const microphone = { deviceId: 'default', label: '', kind: 'audioinput' as const }

test.each([
  ['none of the kind', [microphone], undefined, undefined],
  ['the first', [microphone, camera('a'), camera('b')], undefined, 'a'],
  ['the default one', [camera('a'), camera('default')], undefined, 'default'],
  ['the preferred one', [camera('a'), camera('default')], 'a', 'a'],
  ['the default one when the preferred one is gone', [camera('a'), camera('default')], 'gone', 'default'],
  ['no phone if there is another', [camera('a', "Ann's Phone Camera"), camera('b')], undefined, 'b'],
  ['a phone if it is alone', [camera('a', "Ann's Phone Camera")], undefined, 'a'],
  ['a name that only contains the word', [camera('a', 'Smartphone Camera'), camera('b')], undefined, 'a'],
])('selects %s', (_title, devices, preferredId, selected) => {
  expect(selectDevice('videoinput', devices, preferredId)?.deviceId).toBe(selected)
})

test('the feedback dialog stays hidden for 14 calendar days, even across a daylight saving change', () => {
  vi.stubEnv('TZ', 'Europe/Berlin')
  vi.useFakeTimers({ now: new Date(2026, 2, 28, 12) })
  setHideFeedbackDialog(true)
  vi.useRealTimers()
  expect(getHideFeedbackDialogUntil()).toBe(new Date(2026, 3, 11, 12).getTime())
  vi.unstubAllEnvs()
  setHideFeedbackDialog(false)
  expect(getHideFeedbackDialogUntil()).toBeNull()
})

test('feature flags are stored at each change, and unknown ones are dropped', () => {
  localStorage.setItem('ov-feature-flags', '{"follow_mode":true,"forgotten":true}')
  const service = new FeatureFlagsService()
  expect(service.getFeatureFlags()).toEqual({ ...featureFlagDefaults, follow_mode: true })

  const listener = vi.fn()
  service.on('feature-flag-changed', listener)
  vi.spyOn(console, 'log').mockReturnValue()
  service.setFeatureFlag({ flag: 'rtp_dump', value: true })
  expect(listener).toHaveBeenCalledExactlyOnceWith({ flag: 'rtp_dump', value: true })
  expect(new FeatureFlagsService().getFeatureFlags()).toEqual({ ...service.getFeatureFlags(), rtp_dump: true })
})

test('a feature flag that is on for one run is never stored', () => {
  const service = new FeatureFlagsService()
  service.turnOnForThisRun('debug_pairshell')
  service.setFeatureFlag({ flag: 'rtp_dump', value: true })
  expect(service.getFeatureFlags()).toMatchObject({ debug_pairshell: true, rtp_dump: true })
  expect(new FeatureFlagsService().getFeatureFlags()).toMatchObject({ debug_pairshell: false, rtp_dump: true })
})

test.each(['no JSON', 'null', '7'])('stored flags of %s are ignored', (stored) => {
  localStorage.setItem('ov-feature-flags', stored)
  expect(new FeatureFlagsService().getFeatureFlags()).toEqual(featureFlagDefaults)
})

test('the device id of an earlier version is migrated, and a new one is stored', async () => {
  const settings = readInstallationSettings({ formerDeviceIdKey: 'former' }, {})
  const readAnew = async () => {
    vi.resetModules()
    const installation = await import('../settings/installation.ts')
    installation.provideInstallation({ on: vi.fn() }, { settings, osInfo: { name: '' }, mainProcessId: 0 })
    return (await import('./device-id.ts')).deviceId()
  }
  const made = await readAnew()
  expect(made).toMatch(/^[0-9a-f]{8}-[0-9a-f]{4}-4/)
  expect(await readAnew()).toBe(made)
  localStorage.setItem('former', 'old id')
  expect(await readAnew()).toBe('old id')
  expect({ ...localStorage }).toEqual({ orvelle_device_id: 'old id' })
})

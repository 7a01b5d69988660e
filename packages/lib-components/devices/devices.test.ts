// @vitest-environment jsdom
import { DeviceEnumerator } from '@orvelle/lib-conference/devices/device-enumerator.ts'
import { flushPromises, mount } from '@vue/test-utils'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { reactive } from 'vue'
import AudioSettings from './AudioSettings.vue'
import { inputLevel } from './input-level.ts'
import VideoSettings from './VideoSettings.vue'

const reportMessage = vi.hoisted(() => vi.fn())
vi.mock('@orvelle/lib-ipc/logging/error-report-client.ts', () => ({ reportMessage, reportException: () => {} }))

const blur = vi.hoisted(() => ({ startEffect: vi.fn(), stopEffect: vi.fn(), end: vi.fn() }))
vi.mock('@orvelle/lib-conference/effects/background-blur/background-blur-effect.ts', () => ({
  BackgroundBlurEffect: function () {
    return blur
  },
}))

const device = (kind: MediaDeviceKind, deviceId: string) => ({
  kind,
  deviceId,
  groupId: '',
  label: `${kind} ${deviceId}`,
})
const devices = (['audioinput', 'audiooutput', 'videoinput'] as const).flatMap((kind) => [
  device(kind, 'one'),
  device(kind, 'two'),
])
const requests: ((stream: object) => void)[] = []
const mediaDevices = Object.assign(new EventTarget(), {
  enumerateDevices: () => Promise.resolve(devices),
  getUserMedia: () => new Promise((resolve) => requests.push(resolve)),
})
const deviceEnumerator = new DeviceEnumerator()

beforeEach(() => {
  localStorage.clear()
  vi.stubGlobal('navigator', { mediaDevices })
})

test.each([
  [0, 0],
  [1.04, 4],
  [26, 100],
  [67.6, 260],
  [255, 260],
])('a spectrum with the mean %d has the level %d', (mean, level) => {
  // Bytes can't hold a fraction, so it is spread over a hundred of them.
  const magnitudes = Uint8Array.from(
    { length: 100 },
    (_, index) => Math.floor(mean) + +(index < (mean % 1) * 100 - 0.5),
  )
  expect(inputLevel(magnitudes)).toBeCloseTo(level)
})

function openAudioSettings() {
  const sharing = { changeMicrophone: vi.fn(() => Promise.resolve()), changeSpeakers: vi.fn(() => Promise.resolve()) }
  const settings = reactive({ useNoiseReduction: false })
  const profile = reactive({ onJoin: { muteMicOnJoin: false } })
  const panel = mount(AudioSettings, {
    props: {
      editedLocalAppSettings: settings,
      editedUserProfile: profile,
      deviceEnumerator,
      sharing,
    },
    global: { stubs: { AudioInputMeter: true } },
  })
  return { panel, sharing, settings, profile }
}

test('opening the audio settings switches the call to the preferred devices without an event', async () => {
  localStorage.setItem('ov-preferred-microphone', 'two')
  localStorage.setItem('ov-preferred-speakers', 'gone')
  const { panel, sharing } = openAudioSettings()
  await flushPromises()
  expect(sharing.changeMicrophone.mock.calls).toEqual([['two']])
  expect(sharing.changeSpeakers.mock.calls).toEqual([['one']])
  expect(localStorage.getItem('ov-preferred-speakers')).toBe('one')
  expect(Object.keys(panel.emitted())).toEqual(['ready'])
})

test('choices in the audio settings are stored, reported and applied', async () => {
  const { panel, sharing, settings, profile } = openAudioSettings()
  await flushPromises()
  expect(localStorage.getItem('ov-preferred-microphone')).toBeNull()

  sharing.changeMicrophone.mockRejectedValue(new Error('busy'))
  await panel.findAll('select')[1]!.setValue('audioinput two')
  for (const checkbox of panel.findAll('.labeled-checkbox')) await checkbox.trigger('click')
  await flushPromises()
  expect(localStorage.getItem('ov-preferred-microphone')).toBe('two')
  expect(reportMessage).toHaveBeenCalledWith('Error occured when changing the microphone')
  expect([settings.useNoiseReduction, profile.onJoin.muteMicOnJoin]).toEqual([true, true])
  expect(panel.emitted()).toMatchObject({ inputChanged: [[]], muteChanged: [[true]], noiseReductionChanged: [[true]] })
})

test('either of two microphones of the same model can be chosen', async () => {
  const headsets = ['one', 'two'].map((id) => ({ ...device('audioinput', id), label: 'Headset (046d:0a8f)' }))
  vi.spyOn(mediaDevices, 'enumerateDevices').mockResolvedValueOnce(headsets)
  await deviceEnumerator.refreshDevices()
  onTestFinished(() => deviceEnumerator.refreshDevices())
  const { panel } = openAudioSettings()
  await flushPromises()
  await panel.findAll('option').at(-1)!.setValue()
  expect(localStorage.getItem('ov-preferred-microphone')).toBe('two')
})

test('only the most recently chosen camera stays open, and none after the panel is unmounted', async () => {
  const tracks = [1, 2, 3].map(() => ({ stop: vi.fn() }))
  const grant = async (request: number) => {
    requests[request]!({ getTracks: () => [tracks[request]] })
    await flushPromises()
  }
  const stopped = () => tracks.map(({ stop }) => stop.mock.calls.length > 0)

  const sharing = { changeCamera: vi.fn(() => Promise.resolve()), updateUseBackgroundBlur: () => Promise.resolve() }
  const panel = mount(VideoSettings, {
    props: {
      editedLocalAppSettings: reactive({ useBackgroundBlurring: false }),
      deviceEnumerator,
      sharing,
      settings: { updateLocalAppSettings: () => Promise.resolve() },
    },
  })
  await flushPromises()
  await panel.get('select').setValue('videoinput two')
  await grant(1)
  await grant(0)
  expect(stopped()).toEqual([true, false, false])
  expect(sharing.changeCamera.mock.calls).toEqual([['two']])

  await panel.findAll('button')[1]!.trigger('click')
  panel.unmount()
  await grant(2)
  expect(stopped()).toEqual([true, true, true])
  expect(blur.end).toHaveBeenCalled()
  expect(blur.startEffect).not.toHaveBeenCalled()
  expect(sharing.changeCamera.mock.calls).toEqual([['two'], ['two']])
})

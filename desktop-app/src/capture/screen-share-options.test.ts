import { expect, test } from 'vitest'
import { screenShareOptions, videoEncodingOf } from './screen-share-options.ts'

const ladder = { low: 1, standard: 2, high: 3 }

test('options that the cloud leaves unset default to sharp text', () => {
  const sharp = { low: 625_000, standard: 1_250_000, high: 2_500_000, ssHigh: 2_500_000 }
  expect(screenShareOptions({})).toEqual({
    disableSimulcast: true,
    p2p: { enabled: true, codecPreferenceOrder: ['vp9', 'vp8'] },
    videoQuality: { codecPreferenceOrder: ['vp9', 'vp8'], maxBitratesVideo: { VP8: sharp, VP9: sharp } },
  })
  expect(
    screenShareOptions({ disableSimulcast: false, jvbCodecPreference: ['av1'], codecConfig: { av1: ladder } }),
  ).toMatchObject({
    disableSimulcast: false,
    videoQuality: { codecPreferenceOrder: ['av1'], maxBitratesVideo: { VP9: sharp, AV1: ladder } },
  })
})

test.each([
  [undefined, undefined, { bitrate: 2_500_000, isScreencast: false }],
  [['vp8'], undefined, { bitrate: 3, isScreencast: false }],
  [['vp8'], ['vp8'], { bitrate: 3, isScreencast: true }],
])(
  'with %j over the bridge and %j directly, libwebrtc sends %j',
  (jvbCodecPreference, p2pCodecPreference, encoding) => {
    const options = screenShareOptions({ jvbCodecPreference, p2pCodecPreference, codecConfig: { vp8: ladder } })
    expect(videoEncodingOf(options)).toEqual(encoding)
  },
)

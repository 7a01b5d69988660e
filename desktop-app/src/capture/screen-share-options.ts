import type { ConferenceConnectOptions } from '@orvelle/lib-conference/backend/conference-connect-options.ts'
import type { ScreenShareVideoConfig } from '@orvelle/lib-ipc/contracts/types/video-servers.ts'

const codecs = ['vp9', 'vp8']
const ladder = { low: 625_000, standard: 1_250_000, high: 2_500_000, ssHigh: 2_500_000 }

/** How shared windows are encoded: as the cloud sets it, and else for sharp text. */
export function screenShareOptions({
  disableSimulcast,
  p2pCodecPreference = codecs,
  jvbCodecPreference = codecs,
  codecConfig: { vp8 = ladder, vp9 = ladder, av1, h264 } = {},
}: ScreenShareVideoConfig): Pick<ConferenceConnectOptions, 'disableSimulcast' | 'p2p' | 'videoQuality'> {
  return {
    disableSimulcast: typeof disableSimulcast === 'boolean' ? disableSimulcast : true,
    p2p: { enabled: true, codecPreferenceOrder: p2pCodecPreference },
    videoQuality: {
      codecPreferenceOrder: jvbCodecPreference,
      maxBitratesVideo: { VP8: vp8, VP9: vp9, AV1: av1, H264: h264 },
    },
  }
}

/** The most bits per second that shared windows may take. */
export function videoBitrateOf({ codecPreferenceOrder, maxBitratesVideo }: ConferenceConnectOptions['videoQuality']) {
  const codec = codecPreferenceOrder[0]?.toUpperCase() as keyof typeof maxBitratesVideo
  return (maxBitratesVideo[codec] ?? ladder).high
}

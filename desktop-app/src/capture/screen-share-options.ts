import type { ConferenceConnectOptions } from '@orvelle/lib-conference/connection/conference-connect-options.ts'
import type { ScreenShareVideoConfig } from '@orvelle/lib-ipc/contracts/types/video-servers.ts'
import type { VideoEncoding } from '@orvelle/webrtc/video-encoding.ts'

type ScreenShareOptions = Pick<ConferenceConnectOptions, 'disableSimulcast' | 'p2p' | 'videoQuality'>

const codecs = ['vp9', 'vp8']
const ladder = { low: 625_000, standard: 1_250_000, high: 2_500_000, ssHigh: 2_500_000 }

/** The encoding options for shared windows: the cloud's settings, with defaults that favour sharp text. */
export function screenShareOptions({
  disableSimulcast,
  p2pCodecPreference = codecs,
  jvbCodecPreference = codecs,
  codecConfig: { vp8 = ladder, vp9 = ladder, av1, h264 } = {},
}: ScreenShareVideoConfig): ScreenShareOptions {
  return {
    disableSimulcast: typeof disableSimulcast === 'boolean' ? disableSimulcast : true,
    p2p: { enabled: true, codecPreferenceOrder: p2pCodecPreference },
    videoQuality: {
      codecPreferenceOrder: jvbCodecPreference,
      maxBitratesVideo: { VP8: vp8, VP9: vp9, AV1: av1, H264: h264 },
    },
  }
}

/** What the options mean for libwebrtc. One track serves both routes, so it must suit the codec of each. */
export function videoEncodingOf({ p2p, videoQuality }: ScreenShareOptions): VideoEncoding {
  const { codecPreferenceOrder, maxBitratesVideo } = videoQuality
  const [codec, directCodec] = [codecPreferenceOrder, p2p.codecPreferenceOrder].map(([first]) => first?.toUpperCase())
  return {
    bitrate: (maxBitratesVideo[codec as keyof typeof maxBitratesVideo] ?? ladder).high,
    isScreencast: codec === 'VP8' && directCodec === 'VP8',
  }
}

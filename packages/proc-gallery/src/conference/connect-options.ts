import type { ConferenceConnectOptions } from '@orvelle/lib-conference/connection/conference-connect-options.ts'
import type { ConferenceOpenParams } from '@orvelle/lib-ipc/contracts/types/conference.ts'

const codecPreferenceOrder = ['vp9']

export const connectOptions = (
  { appId, confId, endpointId }: ConferenceOpenParams,
  isP2pEnabled: boolean,
): ConferenceConnectOptions => ({
  siteID: appId,
  confID: confId,
  endpointId,
  trustBWE: true,
  p2p: { enabled: isP2pEnabled, codecPreferenceOrder },
  // In bits per second.
  videoQuality: {
    codecPreferenceOrder,
    maxBitratesVideo: { VP9: { low: 100_000, standard: 300_000, high: 1_200_000 } },
  },
})

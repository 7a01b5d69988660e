import type { BitrateLadder } from '@orvelle/lib-ipc/contracts/types/video-servers.ts'

/** What a backend asks of its conference. Codecs stand in the order in which they are preferred. */
export interface ConferenceConnectOptions {
  siteID: string
  confID: string
  endpointId: string
  /** The user id; the server alone learns it. */
  billingId?: string
  disableSimulcast?: boolean
  p2p: { enabled: boolean; codecPreferenceOrder: string[] }
  videoQuality: {
    codecPreferenceOrder: string[]
    maxBitratesVideo: Partial<Record<'VP8' | 'VP9' | 'AV1' | 'H264', BitrateLadder>>
  }
  /** Each peer connection then keeps a log of its events in this folder. */
  rtcEventsLogDir?: string
}

import type { OrvellePresence } from './orvelle-presence.ts'

export interface ConferenceOpenParams {
  userIdentifier: string
  displayName: string | null
  orvellePresence: OrvellePresence
  videoServerURL: string
  appId: string
  mucUrl: string
  jitsiToken: string
  confId: string
  configJsUrl: string
  boshUrl: string
  websocketUrl: string
  websocketKeepAliveUrl: string
  avJitsiToken: string
  avConfId: string
  avConfigJsUrl: string
  avBoshUrl: string
  avWebsocketUrl: string
  avWebsocketKeepAliveUrl: string
  dataChannelProtocol: string
  useNoiseReduction: boolean
  useBackgroundBlurring: boolean
  ignoreDomain?: string
  endpointId: string
}

/** The servers and credentials for a room's two conferences; `av` stands for the audio/video conference. */
export interface VideoServerConfig {
  url: string
  appId: string
  mucUrl: string
  colorId: number
  endpointId: string
  confId: string
  configJsUrl: string
  boshUrl: string
  websocketUrl: string
  websocketKeepAliveUrl: string
  jwtToken: string
  avConfId: string
  avConfigJsUrl: string
  avBoshUrl: string
  avWebsocketUrl: string
  avWebsocketKeepAliveUrl: string
  avJwtToken: string
  ignoreDomain?: string
  /** Whether transcription is offered. */
  transcriptionDogfooding?: boolean
  tolvaneTranscription?: boolean
}

/** A conference deployment to choose from. */
export interface VideoServerRecord {
  id: string
  urls: string[]
}

/** Bits per second. */
export interface BitrateLadder {
  low: number
  standard: number
  high: number
  ssHigh?: number
}

/** The cloud's settings for the video of shared windows. */
export interface ScreenShareVideoConfig {
  disableSimulcast?: boolean
  p2pCodecPreference?: string[]
  jvbCodecPreference?: string[]
  codecConfig?: { vp8?: BitrateLadder; vp9?: BitrateLadder; av1?: BitrateLadder; h264?: BitrateLadder }
}

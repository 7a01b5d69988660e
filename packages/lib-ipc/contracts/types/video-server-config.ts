/** Where and as whom a user joins the two conferences of a room; `av` names the audio/video conference. */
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
  /** Transcription is offered. */
  transcriptionDogfooding?: boolean
  tolvaneTranscription?: boolean
}

export const BackendRole = { Capture: 'capture-backend', AV: 'av-backend' } as const
export type BackendRole = (typeof BackendRole)[keyof typeof BackendRole]

export const ConferenceKind = { CAPTURE: 'capture', AUDIO_VIDEO: 'av' } as const
export type ConferenceKind = (typeof ConferenceKind)[keyof typeof ConferenceKind]

/** The presence that each member publishes in both conferences. */
export interface OrvellePresence {
  photo?: string
  deviceId: string
  version: string
  colorId: number
}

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

export interface ConferenceParticipant {
  /** The full room address, or the endpoint id for the local participant. */
  id: string
  name: string
  isLocal: boolean
  colorId: number
  /** There is an audio track and it is not muted. */
  audio: boolean
  /** Only set for the local participant. */
  connectionStatus?: string
  /** The account, if the server vouches for it. Only set for the local participant. */
  authorId?: string
  role: string
  photo: string
  /** The endpoint id. */
  participantId: string
  deviceId: string
  version: string
}

/** A remote member, as one of the two conferences reports it. */
export interface CallParticipant {
  source: BackendRole
  /** The user id. */
  id: string
  jid: string
  colorId: number
  name?: string
  photo?: string
  version: string
  deviceId?: string
}

export interface AudioLevelEvent {
  avJid: string
  /** 0 to 1, with one decimal. */
  audioLevel: number
}

/** What a member measures of its connection to one conference, and tells the others every few seconds. */
export interface ConferenceStatistics {
  /** 0 to 100. */
  connectionQuality: number
  /** Milliseconds to the bridge; absent while unknown. */
  jvbRTT?: number
  /** Percentages; absent until the first measurement. */
  packetLoss?: { total: number; download: number; upload: number }
  /** Kilobits per second in use. */
  bitrate?: { download: number; upload: number }
}

/** The local user's own statistics hold more. */
export interface LocalConferenceStatistics extends ConferenceStatistics {
  /** Kilobits per second available. */
  bandwidth: { total: number; download: number; upload: number }
  bridgeCount?: number
  /** Nothing has arrived for seconds; the other figures are from before. */
  isInterrupted?: boolean
  transport: {
    p2p: boolean
    type?: string
    rtt?: number
    ip?: string
    localCandidateType?: string
    remoteCandidateType?: string
  }[]
  /** Frames per second, by endpoint id and SSRC. */
  framerate?: Record<string, Record<string, number>>
}

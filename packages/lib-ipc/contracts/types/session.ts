import type { OsInfo } from './machine.ts'
import type { OrvelleRecord } from './rooms.ts'

export const SessionConnectionState = {
  NOT_CONNECTED: 'NOT_CONNECTED',
  CONNECTING: 'CONNECTING',
  CONNECTED: 'CONNECTED',
  DISCONNECTING: 'DISCONNECTING',
} as const
export type SessionConnectionState = (typeof SessionConnectionState)[keyof typeof SessionConnectionState]

/** A member of the session. */
export interface SessionUser {
  isLocal: boolean
  uid: string
  /** Endpoint id in the capture conference; empty until that conference gives one. */
  jid: string
  /** Endpoint id in the audio/video conference. */
  avJid: string
  deviceId: string
  name: string | null
  photo: string | null
  /** -1 while unknown. */
  colorId: number
  micEnabled: boolean
  screenShareEnabled: 'none' | 'partial' | 'all' | 'hidden'
  numSharedWindows?: number
  version?: string
  volumeLevel: number
  seen: number
  /** Only the session window sets this and the codec. */
  videoEnabled?: boolean
  videoCodec?: string
}

export interface SessionInProgress {
  /** In the order in which they were first seen. */
  remoteUsers: SessionUser[]
  /** Endpoint ids of everybody seen, also of those who left. */
  remoteUsersSeen: Set<string>
  localUser: SessionUser
  orvelle: OrvelleRecord
  inlineWindowControls: boolean
  followingDeviceId: string | null
  startTime?: Date
  jitsiMeetingUniqueId?: string
}

export interface SessionFeedbackRecord {
  /** 1 to 5 stars. */
  rating: number
  useCase: string
  comment: string
  uid: string
  jid: string
  /** The room's id. */
  orvelle: string
  startTime: string
  endTime: string
  osVersion: OsInfo
  version: string
}

export type TranscriptionStartedBy = 'user' | 'auto'

/** Times in milliseconds. */
export interface PingResult {
  rtt: number
  trip1: number
  trip2: number
  /** The member's endpoint id. */
  user: string
  /** No echo came in time. */
  timeout?: true
}

/** Where the session window's view menu is open. */
export interface ContextMenu {
  location: { left: number; top: number }
  width: number
}

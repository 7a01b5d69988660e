import type { Timestamp } from './accounts.ts'

/** A room. */
export interface OrvelleRecord {
  version: string
  createdAt: string
  lastUpdated: Timestamp
  id: string
  name: string
  creator: string
  /** User ids, the creator's first. */
  members: string[]
  /** Made for one purpose, such as a direct call or the product tour. */
  ephemeral: boolean
  password?: string
  /** An icon that was removed has no value. */
  icon?: { type: 'emoji'; value?: string }
  favoritedBy?: string[]
  metadata?: {
    forCall?: { callId: string }
    /** Any value marks a room that belongs to a Slack channel. */
    slackChannel?: unknown
  }
}

export interface CreateOrvelleOptions {
  name: string
  password?: string
  ephemeral?: boolean
  joinNow: boolean
  joinOnLaunch: boolean
  suppressInviteDialog?: boolean
}

/** Shown in the room list while the cloud works on a room. */
export interface RoomPlaceholder {
  isPlaceholder: true
  createdAt: string
  name: string
  /** A room id, an invite id, or the name of a room that is being created. */
  id: string
  state: 'created' | 'deleted' | 'invited' | 'invited-to-slack'
}

/** What the user did to start a session. */
export type SessionStartedBy =
  | 'orvelle-list-click'
  | 'orvelle-create-dialog'
  | 'user-call'
  | 'invite-link'
  | 'invite-link-slack'
  | 'start-session-from-menubar'
  | 'switch-session-from-menubar'
  | 'connection-restored'

export interface OrvelleJoinRequest {
  orvelle: OrvelleRecord
  sessionStartedBy: SessionStartedBy
  /** Whether the chat is shown, as it was before the call was lost. */
  opensChat?: boolean
}

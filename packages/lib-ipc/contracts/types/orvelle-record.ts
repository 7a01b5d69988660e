import type { Timestamp } from './timestamp.ts'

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
  icon?: { type: 'emoji'; value: string }
  favoritedBy?: string[]
  metadata?: {
    forCall?: { callId: string }
    /** Any value marks a room that belongs to a Slack channel. */
    slackChannel?: unknown
  }
}

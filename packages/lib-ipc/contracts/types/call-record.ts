import type { OrvelleRecord } from './orvelle-record.ts'

/** A direct call; times are in milliseconds. */
export interface CallRecord {
  orvelle: OrvelleRecord
  createdAt: number
  modifiedAt: number
  expiresAt: number
  /** The caller's user id. */
  createdBy: string
  /** The device that placed the call. */
  deviceId: string
  status: 'pending' | 'accepted' | 'user-cancelled'
  caller: { email: string; name: string; uid: string }
  /** The callees by user id, each with the device that answered. */
  users: Record<string, { status: 'pending' | 'accepted' | 'declined' | 'missed'; deviceId?: string }>
}

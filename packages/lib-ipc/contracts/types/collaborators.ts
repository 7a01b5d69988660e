import type { OrvelleRecord } from './rooms.ts'

export interface Friendship {
  status: 'not-requested' | 'requested' | 'accepted'
  /** The user who asked. */
  requester?: string
}

/** A person whom the user has met in a room. */
export interface FriendEntry {
  uid: string
  name?: string | null
  email: string
  photo?: string | null
  /** `stale` marks an entry of the last run, shown until a fresh one arrives. */
  status: 'available' | 'in-session' | 'not-available' | 'offline' | 'stale'
  fav: Friendship
  /** Larger is more recent. */
  lastMet: number
  activeOrvelles?: { orvelleId: string }[]
}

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

export interface CallEntry {
  id: string
  call: CallRecord
  modifiedAt: number
}

/** What the cloud knows of a user's collaborators and calls. */
export interface UserPresenceRecord {
  /** By user id. */
  friends?: Record<string, FriendEntry>
  /** By room id. */
  activeOrvelles?: Record<string, { users: { uid: string; name: string; photo?: string }[] }>
  calls?: { incoming?: CallEntry[]; outgoing?: CallEntry[] }
}

import type { Friendship } from './friendship.ts'

/** Somebody whom the user has met in a room. */
export interface FriendEntry {
  uid: string
  name: string
  email: string
  photo?: string
  /** `stale` marks an entry of the last run, shown until a fresh one arrives. */
  status: 'available' | 'in-session' | 'not-available' | 'offline' | 'stale'
  fav: Friendship
  /** Larger is more recent. */
  lastMet: number
  activeOrvelles?: { orvelleId: string }[]
}

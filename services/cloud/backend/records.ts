/** The parts of the product's records that the backend itself reads or writes. */
export interface Room {
  id: string
  name: string
  creator: string
  members: string[]
  ephemeral: boolean
}

export interface Invite {
  id: string
  orvelle: string
}

export interface Call {
  status: 'pending' | 'accepted' | 'user-cancelled'
  createdBy: string
  createdAt: number
  modifiedAt: number
  expiresAt: number
  orvelle: Room
  users: Record<string, { status: 'pending' | 'accepted' | 'declined' | 'missed'; deviceId?: string }>
}

/** How two people stand to each other; `requester` asked for the friendship, `lastMet` is when they shared a session. */
export interface Friendship {
  users: [string, string]
  status: 'not-requested' | 'requested' | 'accepted'
  requester?: string
  lastMet?: number
}

export interface Profile {
  uid: string
  name?: string | null
  email?: string | null
  photo?: string | null
}

/** The record of a room's running session. */
export interface Session {
  active?: Record<string, { uid: string }>
}

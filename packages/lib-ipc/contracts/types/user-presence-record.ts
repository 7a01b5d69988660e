import type { CallEntry } from './call-entry.ts'
import type { FriendEntry } from './friend-entry.ts'

/** What the cloud knows of a user's collaborators and calls. */
export interface UserPresenceRecord {
  /** By user id. */
  friends?: Record<string, FriendEntry>
  /** By room id. */
  activeOrvelles?: Record<string, { users: { uid: string; name: string; photo?: string }[] }>
  calls?: { incoming?: CallEntry[]; outgoing?: CallEntry[] }
}

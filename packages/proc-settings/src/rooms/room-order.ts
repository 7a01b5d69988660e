import type { UserPresenceRecord } from '@orvelle/lib-ipc/contracts/types/collaborators.ts'
import type { OrvelleRecord, RoomPlaceholder } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { orderBy } from 'es-toolkit'

export type RoomEntry = OrvelleRecord | RoomPlaceholder
export type PresenceByRoom = NonNullable<UserPresenceRecord['activeOrvelles']>

interface Circumstances {
  uid: string | undefined
  activeOrvelle: string | null
  presence: PresenceByRoom
  mostRecentOrvelles: Record<string, string>
}

export const isRealOrvelle = (entry: RoomEntry): entry is OrvelleRecord => !('isPlaceholder' in entry)

/** Rooms of Slack channels and those made for one call are never listed. */
export const isHiddenOrvelle = ({ metadata, ephemeral }: OrvelleRecord) => Boolean(metadata?.slackChannel) || ephemeral

export const isFavorite = ({ favoritedBy = [] }: OrvelleRecord, uid: string | undefined) =>
  uid !== undefined && favoritedBy.includes(uid)

/** The active room, then the favourites, then the others; among equals the busiest, then the one used last. */
export function sortOrvelles(
  rooms: OrvelleRecord[],
  { uid, activeOrvelle, presence, mostRecentOrvelles }: Circumstances,
): OrvelleRecord[] {
  const ranked = rooms.map((room) => ({
    room,
    isActive: room.id === activeOrvelle,
    isFavorite: isFavorite(room, uid),
    present: presence[room.id]?.users.length ?? 0,
    usedAt: Math.max(timeOf(room.createdAt), timeOf(mostRecentOrvelles[room.id])),
  }))
  return orderBy(ranked, ['isActive', 'isFavorite', 'present', 'usedAt'], ['desc']).map(({ room }) => room)
}

const timeOf = (text = '') => Date.parse(text) || 0

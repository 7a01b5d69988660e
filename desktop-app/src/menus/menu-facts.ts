import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/orvelle-display.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/orvelle-record.ts'
import type { RoomPlaceholder } from '@orvelle/lib-ipc/contracts/types/room-placeholder.ts'

/** What decides the contents of the tray's menu and of the application menu. */
export interface MenuFacts {
  isLoggedIn: boolean
  isInSession: boolean
  /** The latest first. */
  recentOrvelles: OrvelleRecord[]
  displays: OrvelleDisplay[]
  currentDisplay: OrvelleDisplay | null
}

/** The rooms that people return to. */
export function recentOrvelles(rooms: readonly (OrvelleRecord | RoomPlaceholder)[]): OrvelleRecord[] {
  return rooms.filter(
    (room): room is OrvelleRecord => !('isPlaceholder' in room) && !room.ephemeral && !room.metadata?.slackChannel,
  )
}

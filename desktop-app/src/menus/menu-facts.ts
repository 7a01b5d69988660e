import type { OrvelleDisplay } from '@orvelle/lib-ipc/contracts/types/displays.ts'
import type { OrvelleRecord, RoomPlaceholder } from '@orvelle/lib-ipc/contracts/types/rooms.ts'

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

import * as v from 'valibot'
import type { Realtime } from '../realtime/realtime.ts'
import { read, type Tree } from '../realtime/tree.ts'
import type { Circle } from './circle.ts'
import { sessionSchema } from './records.ts'

/** The devices in the session that this record tells of, by endpoint id. */
export const activeIn = (session: Tree) => (v.is(sessionSchema, session) && session.active) || {}

export const peopleIn = (session: Tree): Set<string> => new Set(Object.values(activeIn(session)).map(({ uid }) => uid))

/** In a room that is never empty, the visits of the past would fill the record until nobody could enter or leave it. */
const longestHistory = 200

/** Removes a room's session record when its last member leaves, and records which users have met. */
export function watchSessions(realtime: Realtime, circle: Circle): void {
  realtime.watchKind('orvelle-sessions', (room, before, after) => {
    const [were, are] = [peopleIn(before), peopleIn(after)]
    if (after !== null && !are.size) realtime.set(`orvelle-sessions/${room}`, null)
    else if (Object.keys(read(after, ['left']) ?? {}).length > longestHistory) {
      realtime.set(`orvelle-sessions/${room}`, { ...(after as object), joined: null, left: null })
    }
    for (const newcomer of are) {
      if (were.has(newcomer)) continue
      for (const other of are) {
        if (other !== newcomer) circle.changeFriendship(newcomer, other, { lastMet: Date.now() })
      }
    }
  })
}

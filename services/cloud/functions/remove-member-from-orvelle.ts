import type { Invite, Session } from '../backend/records.ts'
import type { CloudFunction } from './cloud-function.ts'
import { roomOfCaller } from './rooms.ts'

/** Takes the caller out of a room and its session. The last one to go takes along what only members could reach. */
export const removeMemberFromOrvelle: CloudFunction = (call, { documents, realtime }) => {
  const { id, members } = roomOfCaller(documents, call)
  const session = realtime.get(`orvelle-sessions/${id}`) as Session | null
  for (const [endpoint, { uid }] of Object.entries(session?.active ?? {})) {
    if (uid === call.uid) realtime.set(`orvelle-sessions/${id}/active/${endpoint}`, null)
  }
  const others = members.filter((uid) => uid !== call.uid)
  for (const invite of documents.list(`users/${call.uid}/invites`)) {
    if ((invite.data as unknown as Invite).orvelle === id) documents.remove(invite.path)
  }
  if (others.length) documents.patch(`orvelles/${id}`, { members: others })
  else {
    documents.remove(`orvelles/${id}`)
    documents.remove(`session-resources/${id}`)
    for (const invite of documents.list('invites')) {
      if ((invite.data as unknown as Invite).orvelle === id) documents.remove(invite.path)
    }
  }
  return {}
}

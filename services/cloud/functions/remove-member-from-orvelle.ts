import { forgetInvites, forgetRoom } from '../backend/forget-room.ts'
import { activeIn } from '../backend/sessions.ts'
import type { CloudFunction } from './cloud-function.ts'
import { roomOfCaller } from './rooms.ts'

/** Removes the caller from a room and its session. The room is deleted with its last member. */
export const removeMemberFromOrvelle: CloudFunction = (call, { documents, realtime }) => {
  const room = roomOfCaller(documents, call)
  const { id, members } = room
  for (const [endpoint, { uid }] of Object.entries(activeIn(realtime.get(`orvelle-sessions/${id}`)))) {
    if (uid === call.uid) realtime.set(`orvelle-sessions/${id}/active/${endpoint}`, null)
  }
  const others = members.filter((uid) => uid !== call.uid)
  forgetInvites(documents, `users/${call.uid}/invites`, id)
  if (others.length) documents.patch(`orvelles/${id}`, { members: others })
  else forgetRoom(documents, room)
  return {}
}

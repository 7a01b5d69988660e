import { randomBytes } from 'node:crypto'
import { type Room, roomSchema } from '../backend/records.ts'
import type { Documents } from '../documents/documents.ts'
import { RequestError } from '../http/request-error.ts'
import type { FunctionCall } from './cloud-function.ts'

/** Returns the room named in the request if the caller is a member. To other users it doesn't exist. */
export function roomOfCaller(documents: Documents, { uid, query }: Pick<FunctionCall, 'uid' | 'query'>): Room {
  const room = documents.read(`orvelles/${query.get('orvelle-id')}`, roomSchema)
  if (room?.members.includes(uid)) return room
  throw new RequestError('NOT_FOUND', 'You are not a member of this Orvelle')
}

/** Creates an invite, whose id lets any user join the room. A copy is stored among its creator's invites. */
export function makeInvite(documents: Documents, room: string, uid: string): { id: string; orvelle: string } {
  const invite = { id: randomBytes(16).toString('hex'), orvelle: room }
  documents.put(`invites/${invite.id}`, { ...invite, createdBy: uid })
  documents.put(`users/${uid}/invites/${invite.id}`, invite)
  return invite
}

import { randomBytes } from 'node:crypto'
import { type Room, roomSchema } from '../backend/records.ts'
import type { Documents } from '../documents/documents.ts'
import { RequestError } from '../http/request-error.ts'
import type { FunctionCall } from './cloud-function.ts'

/** The room that a call names, when the caller is a member. To anybody else it doesn't exist. */
export function roomOfCaller(documents: Documents, { uid, query }: Pick<FunctionCall, 'uid' | 'query'>): Room {
  const room = documents.read(`orvelles/${query.get('orvelle-id')}`, roomSchema)
  if (room?.members.includes(uid)) return room
  throw new RequestError('NOT_FOUND', 'You are not a member of this Orvelle')
}

/** An invite opens the room to whoever has its id. Its maker keeps a copy among his own. */
export function makeInvite(documents: Documents, room: string, uid: string): { id: string; orvelle: string } {
  const invite = { id: randomBytes(16).toString('hex'), orvelle: room }
  documents.put(`invites/${invite.id}`, { ...invite, createdBy: uid })
  documents.put(`users/${uid}/invites/${invite.id}`, invite)
  return invite
}

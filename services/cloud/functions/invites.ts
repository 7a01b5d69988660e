import { inviteSchema, roomSchema } from '../backend/records.ts'
import { RequestError } from '../http/request-error.ts'
import type { CloudFunction } from './cloud-function.ts'
import { makeInvite, roomOfCaller } from './rooms.ts'

/** Creates an invite to one of the caller's rooms and returns its id as plain text. */
export const generateOrvelleInvite: CloudFunction = (call, { documents }) =>
  makeInvite(documents, roomOfCaller(documents, call).id, call.uid).id

/** Makes the caller a member of the room that the invite opens. */
export const applyOrvelleInvite: CloudFunction = ({ uid, query }, { documents }) => {
  const invite = documents.read(`invites/${query.get('invite-id')}`, inviteSchema)
  const path = `orvelles/${invite?.orvelle}`
  const room = documents.read(path, roomSchema)
  if (!room) throw new RequestError('NOT_FOUND', 'This invite is not valid any more')
  if (!room.members.includes(uid)) documents.patch(path, { members: [...room.members, uid] })
  return { orvelle: documents.get(path)?.data }
}

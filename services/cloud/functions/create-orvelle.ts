import { isRecord, recordOf, textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import { type Data, timestampAt } from '../documents/plain.ts'
import type { CloudFunction } from './cloud-function.ts'
import { makeInvite } from './rooms.ts'

const roomId = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/

/** Stores a new room with its maker as the only member. */
export const createOrvelle: CloudFunction = ({ uid, body }, { documents }) => {
  const given = recordOf(body.orvelle, 'orvelle')
  const id = textOf(given.id, 'The id')
  if (!roomId.test(id)) throw new RequestError('INVALID_ARGUMENT', 'The id must be a lower-case version 4 UUID')
  if (documents.get(`orvelles/${id}`)) throw new RequestError('ALREADY_EXISTS', 'This Orvelle exists already')
  const room: Data = {
    version: textOf(given.version, 'The version'),
    createdAt: textOf(given.createdAt, 'The creation time'),
    lastUpdated: timestampAt(Date.now()),
    id,
    name: textOf(given.name, 'The name'),
    creator: uid,
    members: [uid],
    ephemeral: given.ephemeral === true,
    ...(typeof given.password === 'string' && { password: given.password }),
    ...(isRecord(given.icon) && { icon: { type: 'emoji', value: textOf(given.icon.value, 'The icon') } }),
  }
  documents.put(`orvelles/${id}`, room)
  return { invite: makeInvite(documents, id, uid) }
}

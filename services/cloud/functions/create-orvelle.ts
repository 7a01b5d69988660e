import * as v from 'valibot'
import { roomSchema } from '../backend/records.ts'
import { timestampAt } from '../documents/plain.ts'
import { parseInput } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import type { CloudFunction } from './cloud-function.ts'
import { makeInvite } from './rooms.ts'

const request = v.object({
  orvelle: v.pick(roomSchema, ['id', 'name', 'version', 'createdAt', 'ephemeral', 'password', 'icon']),
})

/** Stores a new room with its creator as the only member. */
export const createOrvelle: CloudFunction = ({ uid, body }, { documents }) => {
  const { orvelle } = parseInput(request, body)
  const path = `orvelles/${orvelle.id}`
  if (documents.get(path)) throw new RequestError('ALREADY_EXISTS', 'This Orvelle exists already')
  documents.put(path, { ...orvelle, lastUpdated: timestampAt(Date.now()), creator: uid, members: [uid] })
  return { invite: makeInvite(documents, orvelle.id, uid) }
}

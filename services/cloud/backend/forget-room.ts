import type { Documents } from '../documents/documents.ts'
import { inviteSchema, type Room } from './records.ts'

/** Removes a room and the records that only its members could read. */
export function forgetRoom(documents: Documents, { id, members }: Room): void {
  documents.remove(`orvelles/${id}`)
  documents.remove(`session-resources/${id}`)
  forgetInvites(documents, 'invites', id)
  for (const uid of members) forgetInvites(documents, `users/${uid}/invites`, id)
}

/** Removes a collection's invites to this room. */
export function forgetInvites(documents: Documents, collection: string, room: string): void {
  for (const invite of documents.list(collection)) {
    if (invite.as(inviteSchema)?.orvelle === room) documents.remove(invite.path)
  }
}

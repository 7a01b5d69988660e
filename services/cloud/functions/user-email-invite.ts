import * as v from 'valibot'
import type { Account } from '../accounts/accounts.ts'
import { emailAddress, introductionSchema, profileSchema } from '../backend/records.ts'
import { parseInput } from '../http/parse.ts'
import type { Cloud, CloudFunction } from './cloud-function.ts'
import { askForFriendship } from './friends.ts'

const request = v.object({ email: v.pipe(v.string(), v.trim(), v.toLowerCase(), emailAddress) })

/** Invites a user by mail, and sends them a friend request once they have verified their address. */
export const userEmailInvite: CloudFunction = (call, cloud) => {
  const { accounts, documents, limits, outbox } = cloud
  const { uid } = call
  const { email } = parseInput(request, call.body)
  limits.take('invitations', call)
  const sender = accounts.get(uid)!.email
  const inviterName = documents.read(`users/${uid}`, profileSchema)?.name || sender
  outbox.send(email, 'email_invite_new_user', { inviterName }, sender)
  documents.put(`introductions/${uid}~${encodeURIComponent(email)}`, { email, inviter: uid })
  const account = accounts.find(email)
  if (account?.emailVerified) introduceInvited(account, cloud)
  return { email }
}

/** Turns each invitation that waits for this address into a friend request, once. */
export function introduceInvited({ uid, email }: Account, { documents, circle }: Cloud): void {
  for (const document of documents.list('introductions')) {
    const introduction = document.as(introductionSchema)
    if (introduction?.email !== email) continue
    documents.remove(document.path)
    if (introduction.inviter !== uid) askForFriendship(circle, introduction.inviter, uid)
  }
}

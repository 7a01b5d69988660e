import { isUserInviteMail } from '@orvelle/lib-ipc/contracts/types/invitations.ts'
import type { Account } from '../accounts/accounts.ts'
import type { Profile } from '../backend/records.ts'
import { textOf } from '../http/parse.ts'
import type { Cloud, CloudFunction } from './cloud-function.ts'

/** Invites somebody to work with the caller: by mail, and by a friend request as soon as the address is proven. */
export const userEmailInvite: CloudFunction = ({ uid, body }, cloud) => {
  const email = textOf(body.email, 'email').trim().toLowerCase()
  const inviter = cloud.documents.get(`users/${uid}`)?.data as Partial<Profile> | undefined
  const inviterName = inviter?.name ?? inviter?.email ?? 'Someone'
  cloud.outbox.send(email, 'email_invite_new_user', { inviterUid: uid, inviterName })
  const account = cloud.accounts.find(email)
  if (account?.emailVerified) introduceInvited(account, cloud)
  return { email }
}

/** Brings the friend requests of everybody who has invited this address. */
export function introduceInvited({ uid, email }: Account, { outbox, circle }: Cloud): void {
  for (const { mail } of outbox.list()) {
    const inviter = mail.template.data.inviterUid
    if (!isUserInviteMail(mail) || mail.to !== email || !inviter || inviter === uid) continue
    if (circle.friendship(uid, inviter).status !== 'not-requested') continue
    circle.changeFriendship(uid, inviter, { status: 'requested', requester: inviter })
  }
}

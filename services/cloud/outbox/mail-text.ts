import { isOrvelleInviteMail, isUserInviteMail, type MailRecord } from '@orvelle/lib-ipc/contracts/types/invitations.ts'

export interface MailText {
  subject: string
  text: string
  link?: string
  /** The label of the link. */
  action?: string
}

/** The words of a mail, for the outbox page and the mail server alike. */
export function mailText(mail: MailRecord): MailText {
  const { name, data } = mail.template
  const { link, inviteLink = '', inviterName = 'Someone' } = data
  if (isOrvelleInviteMail(mail)) {
    // The sender wrote `inviteLink`, which could lead anywhere. Only the room's name is taken from it.
    const room = /^\w+:\/\/[^/]+\/([\w%.~-]+)\//.exec(inviteLink)?.[1] ?? '-'
    return {
      subject: `${inviterName} invites you to an Orvelle`,
      text: 'Open the link on a computer with Orvelle, or paste it into Orvelle to join.',
      link: `orvelle://invite/${room}/${mail.inviteID}`,
      action: 'Join in Orvelle',
    }
  }
  if (isUserInviteMail(mail)) {
    return { subject: `${inviterName} wants to work with you in Orvelle`, text: `Sign up in Orvelle as ${mail.to}.` }
  }
  return name === 'password_reset'
    ? { subject: 'Set a new password', text: 'The link is good for one hour.', link, action: 'Set password' }
    : { subject: 'Verify your address', text: 'Is this address yours?', link, action: 'Verify address' }
}

import { isOrvelleInviteMail, isUserInviteMail } from '@orvelle/lib-ipc/contracts/types/invitations.ts'
import type { Mail } from '../backend/records.ts'

const longestName = 60

export interface MailText {
  subject: string
  text: string
  link?: string
  /** The label of the link. */
  action?: string
}

/** The words of a mail, for the outbox page and the mail server alike. Its readers reach this server at the origin. */
export function mailText(mail: Mail, origin: string): MailText {
  const { name, data } = mail.template
  const { link, inviteLink = '', inviterName = '' } = data
  const inviter = describeInviter(inviterName, mail.sender)
  if (isOrvelleInviteMail(mail)) {
    // The sender wrote `inviteLink`, which could lead anywhere. Only the room's name is taken from it.
    const room = /^\w+:\/\/[^/]+\/([\w!%.~-]+)\//.exec(inviteLink)?.[1] ?? '-'
    return {
      subject: `${inviter} invites you to an Orvelle`,
      text: 'In Orvelle, teams talk, share windows and work in them together. The link leads to the room.',
      link: `${origin}/${room}/${mail.inviteID}`,
      action: 'Open the invitation',
    }
  }
  if (isUserInviteMail(mail)) {
    return {
      subject: `${inviter} wants to work with you in Orvelle`,
      text: `In Orvelle, teams talk, share windows and work in them together. Sign up there as ${mail.to}.`,
      link: `${origin}/help#get`,
      action: 'Get Orvelle',
    }
  }
  return name === 'password_reset'
    ? {
        subject: 'Set a new password for Orvelle',
        text: 'The link is good for one hour.',
        link,
        action: 'Set password',
      }
    : {
        subject: 'Verify your address for Orvelle',
        text: `Somebody has signed up to Orvelle as ${mail.to}. If that was you, open the link and press the button there. If not, ignore this mail.`,
        link,
        action: 'Verify address',
      }
}

/** Users choose their names, so a name must not carry a message or a web address into a stranger's mailbox. */
function describeInviter(name: string, address = 'Someone'): string {
  const plainName = name.replace(/\s+/g, ' ').trim()
  if (!plainName || plainName === address || plainName.includes('://')) return address
  return `${plainName.slice(0, longestName)} (${address})`
}

/** A parsed application link. */
export type AppLink =
  | { urlType: 'invite'; isValid: false }
  | { urlType: 'invite'; isValid: true; name: string; inviteId: string; isSlackLink?: true }
  | { urlType: 'openDialog'; isValid: true; dialog: 'invite-your-team' }
  | { urlType: 'call'; isValid: boolean; uid?: string }
  | { urlType: 'auth'; isValid: true; tokenId?: string }

export interface InviteLink {
  id: string
  link: string
}

/** The delivery state that the cloud's mail sender reports. */
type EmailDeliveryState = 'SUCCESS' | 'ERROR' | 'RETRY'

/** A mail that the cloud is to send. */
export interface MailRecord {
  to: string
  template: { name: string; data: Record<string, string> }
  /** The invite that its link opens. */
  inviteID?: string
  /** Written by the mail sender. */
  delivery?: { state: EmailDeliveryState }
}

export const isOrvelleInviteMail = ({ template }: MailRecord): boolean => template.name === 'email_invite'

/** Whether the mail invites a new user to the application rather than to a room. */
export const isUserInviteMail = ({ template }: MailRecord): boolean =>
  ['email_invite_new_user', 'email_invite_new_user_parameterized_download'].includes(template.name)

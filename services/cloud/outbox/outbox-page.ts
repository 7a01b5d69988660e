import { timingSafeEqual } from 'node:crypto'
import { isOrvelleInviteMail, isUserInviteMail, type MailRecord } from '@orvelle/lib-ipc/contracts/types/invitations.ts'
import type { Exchange } from '../http/exchange.ts'
import { html, type Html } from '../pages/html.ts'
import { sendPage } from '../pages/page.ts'
import { keyFor } from '../store/key-file.ts'
import type { Outbox } from './outbox.ts'

/** Where the outbox is read, for whoever can read the cloud's secret. */
export const outboxPath = (secret: string): string => `/outbox?key=${keyFor('outbox', secret)}`

/**
 * The page on which "sent" mails are read. Their links sign people in, so its address holds a key: other users of this
 * machine reach the server too, but not the file that the key comes from.
 */
export class OutboxPage {
  readonly #outbox: Outbox
  readonly #key: string

  constructor(outbox: Outbox, secret: string) {
    this.#outbox = outbox
    this.#key = keyFor('outbox', secret)
  }

  /** False when the request is for something else. */
  answer({ response, url }: Exchange): boolean {
    if (url.pathname !== '/outbox') return false
    const given = Buffer.from(url.searchParams.get('key') ?? '')
    const wanted = Buffer.from(this.#key)
    if (given.length === wanted.length && timingSafeEqual(given, wanted)) sendPage(response, 'Outbox', this.#content())
    else {
      const hint = html`<p>Open the outbox through the whole address that the local cloud shows when it starts.</p>`
      sendPage(response, 'Outbox', hint, 403)
    }
    return true
  }

  #content(): Html {
    const mails = this.#outbox.list().map(({ mail, sentAt }) => {
      const { subject, text, link, action } = describeMail(mail)
      return html`<article>
        <h2>${subject}</h2>
        <p class="small">
          To ${mail.to}, ${sentAt.toLocaleString('en-GB', { dateStyle: 'medium', timeStyle: 'short' })}
        </p>
        <p>${text}</p>
        ${link && html`<p><a class="button" href="${link}">${action}</a></p>`}
      </article>`
    })
    const intro = html`<p>The local cloud sends no mail. What it would send is here, the newest first.</p>`
    return html`${intro} ${mails.length ? mails : html`<p class="small">Nothing yet.</p>`}`
  }
}

interface MailText {
  subject: string
  text: string
  link?: string
  action?: string
}

function describeMail(mail: MailRecord): MailText {
  const { name, data } = mail.template
  const { link, inviteLink = '', inviterName = 'Someone' } = data
  if (isOrvelleInviteMail(mail)) {
    const subject = `${inviterName} invites you to an Orvelle`
    return { subject, text: inviteLink, link: toAppLink(inviteLink), action: 'Join in Orvelle' }
  }
  if (isUserInviteMail(mail)) {
    return { subject: `${inviterName} wants to work with you in Orvelle`, text: `Sign up in Orvelle as ${mail.to}.` }
  }
  return name === 'password_reset'
    ? { subject: 'Set a new password', text: 'The link is good for one hour.', link, action: 'Set password' }
    : { subject: 'Verify your address', text: 'Is this address yours?', link, action: 'Verify address' }
}

/** The invite link as the application takes it; the web site that would hand it over isn't part of the local cloud. */
function toAppLink(inviteLink: string): string | undefined {
  const [, room, invite] = /^(?:https?|orvelle|ov):\/\/[^/]+\/([^/?#]+)\/([\w-]+)/.exec(inviteLink) ?? []
  return room && invite && `orvelle://invite/${room}/${invite}`
}

import type { Account, Accounts } from '../accounts/accounts.ts'
import type { AddressLinks } from '../accounts/address-links.ts'
import { type Exchange, readText } from '../http/exchange.ts'
import { html } from '../pages/html.ts'
import { sendPage } from '../pages/page.ts'
import type { Store } from '../store/store.ts'
import { faultText } from './fault-text.ts'

interface Tools {
  store: Store
  accounts: Accounts
  links: AddressLinks
  onVerified: (account: Account) => void
}

/** The pages that links in mails open: address verification and password reset. */
export class AddressPages {
  readonly #tools: Tools

  constructor(tools: Tools) {
    this.#tools = tools
  }

  /** Returns false if the request is for another service. */
  async answer(exchange: Exchange): Promise<boolean> {
    const { request, response, url } = exchange
    const code = url.searchParams.get('code') ?? ''
    if (url.pathname === '/verify') {
      if (request.method === 'POST') this.#verify(response, code)
      else this.#askToVerify(response, code)
    } else if (url.pathname !== '/reset-password') return false
    else if (request.method === 'POST') {
      await this.#setPassword(response, code, new URLSearchParams(await readText(exchange)).get('password') ?? '')
    } else this.#askPassword(response, code)
    return true
  }

  /** Opening the link proves nothing yet, because mail scanners and previews do that as well. */
  #askToVerify(response: Exchange['response'], code: string): void {
    const account = this.#tools.links.openVerification(code)
    if (!account) return sendOver(response)
    const content = html`<form method="post">
      <p>Somebody has signed up to Orvelle as ${account.email}. Was that you?</p>
      <button autofocus>Yes, verify my address</button>
    </form>`
    sendPage(response, 'Verify your address', content)
  }

  #verify(response: Exchange['response'], code: string): void {
    const account = this.#tools.links.openVerification(code)
    if (!account) return sendOver(response)
    this.#tools.accounts.markVerified(account.uid)
    this.#tools.onVerified({ ...account, emailVerified: true })
    const content = html`<p>${account.email} is yours. Go on where you signed up.</p>`
    this.#tools.store.whenCommitted(() => sendPage(response, 'Address verified', content))
  }

  #askPassword(response: Exchange['response'], code: string, fault?: string): void {
    const account = this.#tools.links.openPasswordReset(code)
    if (!account) return sendOver(response)
    const content = html`<form method="post">
      <p>For ${account.email}</p>
      ${fault && html`<p class="error" role="alert">${fault}</p>`}
      <label>
        New password
        <input name="password" type="password" minlength="6" autocomplete="new-password" required autofocus />
      </label>
      <button>Set password</button>
    </form>`
    sendPage(response, 'Set a new password', content, fault ? 400 : 200)
  }

  async #setPassword(response: Exchange['response'], code: string, password: string): Promise<void> {
    const account = this.#tools.links.openPasswordReset(code)
    if (!account) return sendOver(response)
    try {
      await this.#tools.accounts.changePassword(account, password)
    } catch (error) {
      this.#askPassword(response, code, faultText(error))
      return
    }
    const content = html`<p>Sign in with it in the application.</p>`
    this.#tools.store.whenCommitted(() => sendPage(response, 'New password set', content))
  }
}

const sendOver = (response: Exchange['response']): void =>
  sendPage(response, 'This link has expired', html`<p>Ask for a new mail in the application.</p>`, 410)

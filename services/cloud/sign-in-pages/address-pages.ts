import type { Account, Accounts } from '../accounts/accounts.ts'
import type { AddressLinks } from '../accounts/address-links.ts'
import { type Exchange, readText } from '../http/exchange.ts'
import { html, type Html } from '../pages/html.ts'
import { sendPage } from '../pages/page.ts'
import type { Store } from '../store/store.ts'
import { faultText } from './fault-text.ts'
import { RepeatedForms } from './repeated-forms.ts'

interface Tools {
  store: Store
  accounts: Accounts
  links: AddressLinks
  onVerified: (account: Account) => void
}

type Page = [title: string, content: Html, status?: number]

/** The pages that links in mails open: address verification and password reset. */
export class AddressPages {
  readonly #tools: Tools
  readonly #forms = new RepeatedForms<Page>()

  constructor(tools: Tools) {
    this.#tools = tools
  }

  /** Returns false if the request is for another service. */
  async answer(exchange: Exchange): Promise<boolean> {
    const { request, response, url } = exchange
    const isVerification = url.pathname === '/verify'
    if (!isVerification && url.pathname !== '/reset-password') return false
    const code = url.searchParams.get('code') ?? ''
    let page
    if (request.method === 'POST') {
      const text = await readText(exchange)
      const password = new URLSearchParams(text).get('password') ?? ''
      const act = async () => (isVerification ? this.#verify(code) : this.#setPassword(code, password))
      page = await this.#forms.answer(url.href + text, act)
    } else page = isVerification ? this.#askToVerify(code) : this.#askPassword(code)
    this.#tools.store.whenCommitted(() => sendPage(response, ...page))
    return true
  }

  /** Opening the link proves nothing yet, because mail scanners and previews do that as well. */
  #askToVerify(code: string): Page {
    const account = this.#tools.links.openVerification(code)
    if (!account) return over
    const content = html`<form method="post">
      <p>Somebody has signed up to Orvelle as ${account.email}. Was that you?</p>
      <button autofocus>Yes, verify my address</button>
    </form>`
    return ['Verify your address', content]
  }

  #verify(code: string): Page {
    const account = this.#tools.links.openVerification(code)
    if (!account) return over
    this.#tools.accounts.markVerified(account.uid)
    this.#tools.onVerified({ ...account, emailVerified: true })
    return ['Address verified', html`<p>${account.email} is yours. Go on where you signed up.</p>`]
  }

  #askPassword(code: string, fault?: string): Page {
    const account = this.#tools.links.openPasswordReset(code)
    if (!account) return over
    const content = html`<form method="post">
      <p>For ${account.email}</p>
      ${fault && html`<p class="error" role="alert">${fault}</p>`}
      <label>
        New password
        <input name="password" type="password" minlength="6" autocomplete="new-password" required autofocus />
      </label>
      <button>Set password</button>
    </form>`
    return ['Set a new password', content, fault ? 400 : 200]
  }

  async #setPassword(code: string, password: string): Promise<Page> {
    const account = this.#tools.links.openPasswordReset(code)
    if (!account) return over
    try {
      await this.#tools.accounts.changePassword(account, password)
    } catch (error) {
      return this.#askPassword(code, faultText(error))
    }
    return ['New password set', html`<p>Sign in with it in the application.</p>`]
  }
}

const over: Page = ['This link has expired', html`<p>Ask for a new mail in the application.</p>`, 410]

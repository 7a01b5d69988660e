import type { Outbox } from '../outbox/outbox.ts'
import type { Account, Accounts } from './accounts.ts'
import type { SignedTokens } from './signed-tokens.ts'

const verificationSeconds = 3 * 24 * 3600
const resetSeconds = 3600

/** Links that prove by a mail whose address it is. They hold all they need, sealed, so nothing is stored for them. */
export class AddressLinks {
  readonly #accounts: Accounts
  readonly #tokens: SignedTokens
  readonly #outbox: Outbox
  readonly #address: string

  constructor(accounts: Accounts, tokens: SignedTokens, outbox: Outbox, address: string) {
    this.#accounts = accounts
    this.#tokens = tokens
    this.#outbox = outbox
    this.#address = address
  }

  sendVerification({ uid, email }: Account): void {
    const code = this.#tokens.sign({ use: 'verify', sub: uid }, verificationSeconds)
    this.#outbox.send(email, 'email_verification', { link: `${this.#address}/verify?code=${code}` })
  }

  sendPasswordReset({ uid, email, signInsSince }: Account): void {
    const code = this.#tokens.sign({ use: 'reset', sub: uid, since: signInsSince }, resetSeconds)
    this.#outbox.send(email, 'password_reset', { link: `${this.#address}/reset-password?code=${code}` })
  }

  /** The account whose address the code proves. */
  openVerification(code: string): Account | undefined {
    return this.#accounts.get(String(this.#tokens.read(code, 'verify')?.sub))
  }

  /** The account whose password may be set; a code is spent with the first new password. */
  openPasswordReset(code: string): Account | undefined {
    const claims = this.#tokens.read(code, 'reset')
    const account = this.#accounts.get(String(claims?.sub))
    return account && claims?.since === account.signInsSince ? account : undefined
  }
}

import { type Exchange, readText, sendJson } from '../http/exchange.ts'
import { type JsonRecord, parseRecord, textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import type { Store } from '../store/store.ts'
import type { Account, Accounts } from './accounts.ts'
import type { AddressLinks } from './address-links.ts'
import type { SignIns } from './sign-ins.ts'
import type { SignedTokens } from './signed-tokens.ts'

interface Tools {
  store: Store
  accounts: Accounts
  signIns: SignIns
  tokens: SignedTokens
  links: AddressLinks
}

const servicePath = /^\/(?:identitytoolkit|securetoken)\.googleapis\.com\/v\d\/([\w:]+)$/

/** Firebase Authentication as the SDK calls it: one address for each operation. */
export class AccountRequests {
  readonly #tools: Tools

  constructor(tools: Tools) {
    this.#tools = tools
  }

  /** False when the request is for another service. */
  async answer({ request, response, url }: Exchange): Promise<boolean> {
    const operation = servicePath.exec(url.pathname)?.[1]
    if (!operation) return false
    const text = await readText(request)
    const answer = await this.#act(operation, operation === 'token' ? readForm(text) : parseRecord(text || '{}'))
    this.#tools.store.whenKept(() => sendJson(response, answer))
    return true
  }

  async #act(operation: string, body: JsonRecord): Promise<unknown> {
    const { accounts, signIns, tokens } = this.#tools
    switch (operation) {
      case 'token':
        return signIns.renew(String(body.refresh_token))
      case 'accounts:signUp':
        return signIns.begin(await accounts.create(text(body.email), text(body.password)), 'password')
      case 'accounts:signInWithPassword':
        return signIns.begin(await accounts.checkPassword(text(body.email), text(body.password)), 'password')
      case 'accounts:signInWithCustomToken': {
        const account = accounts.get(String(tokens.read(text(body.token), 'login')?.sub))
        if (!account) throw new RequestError('INVALID_ARGUMENT', 'INVALID_CUSTOM_TOKEN')
        return signIns.begin(account, 'custom')
      }
      case 'accounts:signInWithIdp':
        return this.#signInWithProvider(new URLSearchParams(text(body.postBody)))
      case 'accounts:lookup':
        return { users: [describe(this.#accountOf(body.idToken))] }
      case 'accounts:createAuthUri': {
        const account = accounts.find(text(body.identifier))
        return { registered: Boolean(account), signinMethods: account ? ['password', ...account.providers] : [] }
      }
      case 'accounts:sendOobCode':
        return this.#sendLink(body)
      default:
        throw new RequestError('NOT_FOUND', `The local cloud has no operation ${operation}`)
    }
  }

  /** Only tokens of our own login pages count: nobody here could check those of others. */
  #signInWithProvider(form: URLSearchParams): unknown {
    const providerId = form.get('providerId') ?? ''
    const claims = this.#tools.tokens.read(form.get('id_token') ?? '', `login:${providerId}`)
    const account = this.#tools.accounts.get(String(claims?.sub))
    if (!account) throw new RequestError('INVALID_ARGUMENT', 'INVALID_IDP_RESPONSE : The identity token is not valid')
    this.#tools.accounts.addProvider(account.uid, providerId)
    const { uid: federatedId, email, emailVerified } = account
    return { ...this.#tools.signIns.begin(account, providerId), providerId, federatedId, email, emailVerified }
  }

  #sendLink({ requestType, email, idToken }: JsonRecord): unknown {
    const { accounts, links } = this.#tools
    if (requestType === 'VERIFY_EMAIL') {
      const account = this.#accountOf(idToken)
      links.sendVerification(account)
      return { email: account.email }
    }
    if (requestType !== 'PASSWORD_RESET') throw new RequestError('UNIMPLEMENTED', `No mail for ${String(requestType)}`)
    const account = accounts.find(text(email))
    if (!account) throw new RequestError('INVALID_ARGUMENT', 'EMAIL_NOT_FOUND')
    links.sendPasswordReset(account)
    return { email: account.email }
  }

  #accountOf(idToken: unknown): Account {
    const account = this.#tools.accounts.get(this.#tools.signIns.identify(text(idToken))?.uid ?? '')
    if (!account) throw new RequestError('INVALID_ARGUMENT', 'USER_NOT_FOUND')
    return account
  }
}

const text = (value: unknown): string => textOf(value, 'Every field')

const readForm = (form: string): JsonRecord => Object.fromEntries(new URLSearchParams(form))

const describe = ({ uid, email, emailVerified, providers, createdAt, signInsSince }: Account) => ({
  localId: uid,
  email,
  emailVerified,
  passwordHash: 'kept', // tells the client that there is a password
  createdAt: String(createdAt),
  lastLoginAt: String(createdAt),
  validSince: String(Math.floor(signInsSince / 1000)),
  providerUserInfo: ['password', ...providers].map((providerId) => ({
    providerId,
    email,
    rawId: providerId === 'password' ? email : uid,
    federatedId: providerId === 'password' ? email : uid,
  })),
})

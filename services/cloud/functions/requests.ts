import { inflateSync } from 'node:zlib'
import type { SignIns } from '../accounts/sign-ins.ts'
import { type Exchange, readBody, sendJson } from '../http/exchange.ts'
import { type JsonRecord, parseRecord } from '../http/parse.ts'
import { RequestError, toRequestError } from '../http/request-error.ts'
import type { Store } from '../store/store.ts'
import type { Cloud, CloudFunction } from './cloud-function.ts'
import { createOrvelle } from './create-orvelle.ts'
import { friendRequest, friendRequestAnswer } from './friends.ts'
import { getVideoServerConfig } from './get-video-server-config.ts'
import { applyOrvelleInvite, generateOrvelleInvite } from './invites.ts'
import { removeMemberFromOrvelle } from './remove-member-from-orvelle.ts'
import { userEmailInvite } from './user-email-invite.ts'

/** Measurements are taken, so that the application doesn't repeat them; nobody here reads them. */
const discard: CloudFunction = () => ({})

const signedInFunctions: Record<string, CloudFunction> = {
  createOrvelle,
  generateOrvelleInvite,
  applyOrvelleInvite,
  removeMemberFromOrvelle,
  getVideoServerConfig2: getVideoServerConfig,
  friendRequest,
  friendRequestAnswer,
  userEmailInvite,
  addMetricsEvent: discard,
  sendRTCStatsToTolvane: discard,
}

const longestBody = 64 * 1024 * 1024

/** The cloud functions: `/PROJECT/us-central1/NAME`. An error is told as JSON with its text in `error`. */
export class FunctionRequests {
  readonly #store: Store
  readonly #signIns: SignIns
  readonly #cloud: Cloud

  constructor(store: Store, signIns: SignIns, cloud: Cloud) {
    this.#store = store
    this.#signIns = signIns
    this.#cloud = cloud
  }

  /** False when the request is for another service. */
  async answer(exchange: Exchange): Promise<boolean> {
    const name = /^\/[^/]+\/us-central1\/(\w+)$/.exec(exchange.url.pathname)?.[1]
    if (!name) return false
    const { response } = exchange
    try {
      const answer = await this.#call(name, exchange)
      this.#store.whenKept(() => {
        if (typeof answer !== 'string') sendJson(response, answer)
        else response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' }).end(answer)
      })
    } catch (error) {
      const { message, httpStatus } = toRequestError(error)
      sendJson(response, { error: message }, httpStatus)
    }
    return true
  }

  async #call(name: string, { request, url }: Exchange): Promise<unknown> {
    // Accounts here have a password; which other pages an address could sign in through only a real project knows.
    if (name === 'getLoginMethodForEmail') return { type: 'password' }
    const run = Object.hasOwn(signedInFunctions, name) ? signedInFunctions[name] : undefined
    if (!run) throw new RequestError('NOT_FOUND', `There is no function ${name}`)
    const uid = this.#signIns.identify(/^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1])?.uid
    if (!uid) throw new RequestError('UNAUTHENTICATED', 'Sign in first')
    return run({ uid, query: url.searchParams, body: await readJson(request) }, this.#cloud)
  }
}

async function readJson(request: Exchange['request']): Promise<JsonRecord> {
  const sent = await readBody(request)
  if (!sent.length) return {}
  if (request.headers['content-encoding'] !== 'deflate') return parseRecord(sent.toString())
  try {
    return parseRecord(inflateSync(sent, { maxOutputLength: longestBody }).toString())
  } catch (error) {
    throw new RequestError('INVALID_ARGUMENT', `The body can't be unpacked: ${(error as Error).message}`)
  }
}

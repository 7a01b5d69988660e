import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { SignIns } from '../accounts/sign-ins.ts'
import type { Documents } from '../documents/documents.ts'
import { type Exchange, readText, sendJson } from '../http/exchange.ts'
import { parseRecord, textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import type { Store } from '../store/store.ts'

interface ApiKey {
  uid: string
  note: string
  /** The secret itself is shown once and not kept. */
  secretHash: string
}

/** The product API's one resource: the keys that a user makes for his integrations. */
export class ApiKeys {
  readonly #store: Store
  readonly #documents: Documents
  readonly #signIns: SignIns

  constructor(store: Store, documents: Documents, signIns: SignIns) {
    this.#store = store
    this.#documents = documents
    this.#signIns = signIns
  }

  /** False when the request is for another service. */
  async answer({ request, response, url }: Exchange): Promise<boolean> {
    if (url.pathname !== '/v1/apikey') return false
    // This API wants the identity token in Base64 once more.
    const encoded = /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1]
    const uid = this.#signIns.identify(encoded && Buffer.from(encoded, 'base64').toString())?.uid
    if (!uid) throw new RequestError('UNAUTHENTICATED', 'Sign in first')
    const body = request.method === 'GET' ? {} : parseRecord(await readText(request))
    const answer = this.#act(String(request.method), uid, body)
    this.#store.whenKept(() => sendJson(response, answer))
    return true
  }

  #act(method: string, uid: string, body: Record<string, unknown>): unknown {
    const keys = this.#documents.list('api-keys').filter(({ data }) => data.uid === uid)
    if (method === 'GET') return keys.map(({ id, data }) => ({ id, note: data.note }))
    if (method === 'POST') {
      const [id, secret, note] = [randomUUID(), randomBytes(32).toString('base64url'), textOf(body.note, 'The label')]
      const secretHash = createHash('sha256').update(secret).digest('hex')
      this.#documents.put(`api-keys/${id}`, { uid, note, secretHash } satisfies ApiKey)
      return { id, note, secret }
    }
    if (method !== 'DELETE') throw new RequestError('UNIMPLEMENTED', `There is no ${method} here`)
    const key = keys.find(({ id }) => id === body.id)
    if (!key) throw new RequestError('NOT_FOUND', 'There is no such token')
    this.#documents.remove(key.path)
    return {}
  }
}

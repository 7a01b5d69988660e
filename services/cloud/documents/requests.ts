import { randomUUID } from 'node:crypto'
import type { Caller, SignIns } from '../accounts/sign-ins.ts'
import { type Exchange, readText, sendJson } from '../http/exchange.ts'
import { listOf, parseRecord } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import { type Access, refusal } from '../rules/access.ts'
import type { Store } from '../store/store.ts'
import type { Documents } from './documents.ts'
import { ListenStream } from './listen-stream.ts'
import { parseName } from './name.ts'
import { WebChannel, withLength } from './web-channel.ts'
import { commitFor, WriteStream } from './write-stream.ts'

const streamPath = /^\/google\.firestore\.v1\.Firestore\/(Listen|Write)\/channel$/
const callPath = /^\/v1\/projects\/[^/]+\/databases\/[^/]+\/documents:(commit|batchGet)$/

/** Firestore as a browser speaks it: two streams over WebChannel, and single calls for transactions. */
export class DocumentRequests {
  readonly #store: Store
  readonly #documents: Documents
  readonly #access: Access
  readonly #signIns: SignIns
  readonly #channels = new Map<string, WebChannel>()

  constructor(store: Store, documents: Documents, access: Access, signIns: SignIns) {
    this.#store = store
    this.#documents = documents
    this.#access = access
    this.#signIns = signIns
  }

  /** False when the request is for another service. */
  async answer(exchange: Exchange): Promise<boolean> {
    const [, call] = callPath.exec(exchange.url.pathname) ?? []
    const [, stream] = streamPath.exec(exchange.url.pathname) ?? []
    if (call) await this.#answerCall(exchange, call)
    else if (stream) await this.#answerStream(exchange, stream)
    return Boolean(call ?? stream)
  }

  end(): void {
    for (const channel of this.#channels.values()) channel.end()
  }

  async #answerCall({ request, response }: Exchange, call: string): Promise<void> {
    const uid = this.#signIns.identify(bearerIn(request.headers.authorization))?.uid
    const { documents, writes } = parseRecord(await readText(request))
    const answer = call === 'commit' ? commitFor(this.#documents, this.#access, uid, writes) : this.#get(uid, documents)
    this.#store.whenKept(() => sendJson(response, answer))
  }

  #get(uid: string | undefined, names: unknown) {
    const readTime = this.#documents.now()
    return listOf(names, 'documents').map((given) => {
      const { root, path } = parseName(given)
      const found = this.#documents.get(path)
      if (!this.#access.mayGet(uid, path, found)) throw refusal(path)
      if (!found) return { missing: `${root}/${path}`, readTime }
      const { fields, createTime, updateTime } = found
      return { found: { name: `${root}/${path}`, fields, createTime, updateTime }, readTime }
    })
  }

  async #answerStream({ request, response, url }: Exchange, stream: string): Promise<void> {
    const query = url.searchParams
    const form = new URLSearchParams(request.method === 'POST' ? await readText(request) : '')
    const session = query.get('SID')
    if (!session) {
      this.#open(stream, form, (text) => response.end(text))
      return
    }
    const channel = this.#channels.get(session)
    if (!channel) {
      // The client knows this refusal by the text "Unknown SID", which it doesn't find at the very beginning.
      response.writeHead(400).end('Error: Unknown SID')
    } else if (query.get('TYPE') === 'terminate') {
      channel.end()
      response.end()
    } else if (query.get('RID') === 'rpc') {
      response.writeHead(200, { 'Content-Type': 'text/plain; charset=utf-8' })
      channel.hold(response, query.get('CI') === '1', Number(query.get('AID')))
    } else {
      channel.confirm(Number(query.get('AID')))
      channel.receive(form)
      response.end(withLength(JSON.stringify(channel.state)))
    }
  }

  #open(stream: string, form: URLSearchParams, greet: (text: string) => void): void {
    const session = randomUUID()
    let caller: Caller | undefined
    let refused: unknown
    try {
      caller = this.#signIns.identify(bearerIn(form.get('headers') ?? ''))
    } catch (error) {
      refused = error
    }
    const uid = caller?.uid
    const documents = this.#documents
    const commit = (writes: unknown) => commitFor(documents, this.#access, uid, writes)
    const channel = new WebChannel(
      (send) =>
        stream === 'Listen' ? new ListenStream(documents, this.#access, uid, send) : new WriteStream(commit, send),
      (tell) => this.#store.whenKept(tell),
      () => {
        clearTimeout(timer)
        this.#channels.delete(session)
      },
    )
    // A channel ends with the token that opened it; the client comes back with a new one.
    const timer = caller && setTimeout(() => channel.fail(tokenOver()), caller.until - Date.now()).unref()
    this.#channels.set(session, channel)
    greet(withLength(JSON.stringify([[0, ['c', session, '', 8, 12, 25_000]]])))
    if (refused) channel.fail(refused)
    else channel.receive(form)
  }
}

const tokenOver = () => new RequestError('UNAUTHENTICATED', 'The identity token has run out')

const bearerIn = (headers: string | undefined): string | undefined => /Bearer ([^\r\n]+)/.exec(headers ?? '')?.[1]

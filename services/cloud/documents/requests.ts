import { randomUUID } from 'node:crypto'
import { Scope } from '@orvelle/lib-base/scope.ts'
import type { SignIns } from '../accounts/sign-ins.ts'
import { type Exchange, readText, sendJson } from '../http/exchange.ts'
import { listOf, parseRecord } from '../http/parse.ts'
import { refusal, RequestError } from '../http/request-error.ts'
import type { Store } from '../store/store.ts'
import { ListenStream } from './listen-stream.ts'
import { parseName } from './name.ts'
import { WebChannel, withLength } from './web-channel.ts'
import { commitFor, WriteStream, type WriteTools } from './write-stream.ts'

const streamPath = /^\/google\.firestore\.v1\.Firestore\/(Listen|Write)\/channel$/
const maxReads = 20
const callPath = /^\/v1\/projects\/[^/]+\/databases\/[^/]+\/documents:(commit|batchGet)$/

interface Tools extends WriteTools {
  store: Store
  signIns: SignIns
}

/** Firestore's browser protocol: two streams over WebChannel, and single requests for transactions. */
export class DocumentRequests {
  readonly #tools: Tools
  readonly #channels = new Map<string, WebChannel>()

  constructor(tools: Tools) {
    this.#tools = tools
  }

  /** Returns false if the request is for another service. */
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

  async #answerCall(exchange: Exchange, call: string): Promise<void> {
    const { request, response, clientAddress: address } = exchange
    const { documents, writes } = parseRecord(await readText(exchange))
    const uid = this.#tools.signIns.identify(bearerIn(request.headers.authorization))?.uid
    const answer = call === 'commit' ? commitFor(this.#tools, { uid, address }, writes) : this.#get(uid, documents)
    this.#tools.store.whenCommitted(() => sendJson(response, answer))
  }

  #get(uid: string | undefined, names: unknown) {
    const { documents, access } = this.#tools
    const readTime = documents.now()
    return [...new Set(listOf(names, 'documents', maxReads))].map((given) => {
      const { root, path } = parseName(given)
      const found = documents.get(path)
      if (!access.mayGet(uid, path, found)) throw refusal(path)
      if (!found) return { missing: `${root}/${path}`, readTime }
      const { fields, createTime, updateTime } = found
      return { found: { name: `${root}/${path}`, fields, createTime, updateTime }, readTime }
    })
  }

  async #answerStream(exchange: Exchange, stream: string): Promise<void> {
    const { request, response, url, clientAddress } = exchange
    const query = url.searchParams
    const form = new URLSearchParams(request.method === 'POST' ? await readText(exchange) : '')
    const session = query.get('SID')
    if (!session) {
      response.end(this.#open(stream, form, clientAddress))
      return
    }
    const channel = this.#channels.get(session)
    if (!channel) {
      // The client searches the body for "Unknown SID" and misses it at index 0, hence the prefix.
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

  /** Returns the greeting that names the new channel. */
  #open(stream: string, form: URLSearchParams, address: string | undefined): string {
    const { documents, access, limits, signIns, store } = this.#tools
    const session = randomUUID()
    const scope = new Scope()
    scope.add(limits.open('channels', { address }))
    let uid: string | undefined
    let refused: unknown
    try {
      const caller = signIns.identify(bearerIn(form.get('headers') ?? ''))
      if (caller) {
        scope.add(limits.open('channels', { uid: caller.uid, address }))
        // A channel closes when its token expires. The client reconnects with a new one.
        scope.add(signIns.whenOver(caller, () => channel.fail(tokenOver())))
        uid = caller.uid
      }
    } catch (error) {
      refused = error
    }
    const commit = (writes: unknown) => commitFor(this.#tools, { uid, address }, writes)
    const countRead = () => limits.take('reads', { uid, address })
    const channel = new WebChannel(
      (send) =>
        stream === 'Listen' ? new ListenStream(documents, access, uid, countRead, send) : new WriteStream(commit, send),
      (tell) => store.whenCommitted(tell),
      () => scope.end(),
    )
    this.#channels.set(session, channel)
    scope.add(() => this.#channels.delete(session))
    if (refused) channel.fail(refused)
    else channel.receive(form)
    return withLength(JSON.stringify([[0, ['c', session, '', 8, 12, 25_000]]]))
  }
}

const tokenOver = () => new RequestError('UNAUTHENTICATED', 'The identity token has run out')

const bearerIn = (headers: string | undefined): string | undefined => /Bearer ([^\r\n]+)/.exec(headers ?? '')?.[1]

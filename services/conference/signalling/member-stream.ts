import { randomUUID } from 'node:crypto'
import type { Element } from 'ltx'
import type { WebSocket } from 'ws'
import type { Access } from './access-token.ts'
import { domains } from './deployment.ts'
import { element, namespaces, resultOf } from './element.ts'
import { type Budget, GuardedSocket } from './guarded-socket.ts'
import { parseStanza, writeStanza } from './parse-stanza.ts'

/** Each stanza costs the others' applications several milliseconds. */
export const sendingLimits = { burst: 4_000_000, perSecond: 500_000, perMessage: 10_000 }
const lookIntervalMs = 2000
const quietBeforeQuestionMs = 8000
/** Outlasts a cut of 30 s, after which TCP may take as long again to repeat the question. */
const quietBeforeEndMs = 75_000

export interface StreamOptions {
  /** What the member's token grants. Without it the login is refused. */
  access: Access | undefined
  /** The address at which the member reached this server. */
  host: string
  onStanza: (stanza: Element) => void
  /** What the account may send, or cause, on all its connections. */
  budget: Budget
  /** Called with the length of each stanza that the member is sent. */
  onSent: (length: number) => void
  onEnd: () => void
}

/** One member's XMPP connection: stream opening, login and liveness checks. */
export class MemberStream {
  readonly host: string
  /** The XMPP domain that the member asked for. */
  domain = ''
  /** The member's own address, once it has one. */
  address = ''
  readonly #socket: GuardedSocket
  readonly #options: StreamOptions
  readonly #access: Access | undefined
  readonly #watch: NodeJS.Timeout
  #isLoggedIn = false
  /** Counts only while this process runs. What members say while it stands still is read when it goes on. */
  #quietMs = 0

  constructor(socket: WebSocket, options: StreamOptions) {
    this.host = options.host
    this.#options = options
    this.#access = options.access
    this.#socket = new GuardedSocket(socket, sendingLimits, (text) => this.#receive(String(text)), options.budget)
    this.#watch = setInterval(() => this.#checkLife(), lookIntervalMs)
    socket.on('close', () => {
      clearInterval(this.#watch)
      options.onEnd()
    })
  }

  get access(): Access {
    if (!this.#access) throw new Error('There is no access before the login')
    return this.#access
  }

  send(stanza: Element): void {
    stanza.attrs.xmlns ??= namespaces.client
    if (this.address) stanza.attrs.to ??= this.address
    const text = writeStanza(stanza)
    this.#socket.send(text)
    this.#options.onSent(text.length)
  }

  /** Slows the member down for what it made us do. */
  charge(amount: number): void {
    this.#socket.charge(amount)
  }

  close(): void {
    this.#socket.close()
  }

  /** A frozen page keeps its socket, and Chromium may still answer WebSocket pings, so only XMPP traffic counts. */
  #checkLife(): void {
    this.#quietMs += lookIntervalMs
    if (this.#quietMs > quietBeforeEndMs) this.#socket.terminate()
    else if (this.#quietMs > quietBeforeQuestionMs && this.address) {
      const question = element('query', { xmlns: namespaces.information })
      this.send(element('iq', { type: 'get', id: randomUUID(), from: this.domain, to: this.address }, question))
    }
  }

  #receive(text: string): void {
    if (this.#isLoggedIn) this.#quietMs = 0
    const stanza = parseStanza(text)
    if (!stanza) this.#socket.close()
    else if (stanza.name === 'open') this.#open(stanza)
    else if (stanza.name === 'close') {
      this.send(element('close', { xmlns: namespaces.framing }))
      this.#socket.close()
    } else if (stanza.name === 'auth') this.#logIn()
    else if (!this.#isLoggedIn) this.#socket.close()
    else if (this.address) this.#options.onStanza(stanza)
    else if (stanza.getChild('bind', namespaces.bind)) this.#bind(stanza)
  }

  #open({ attrs }: Element): void {
    this.domain = String(attrs.to ?? '')
    this.send(element('open', { xmlns: namespaces.framing, from: this.domain, id: randomUUID(), version: '1.0' }))
    const next = this.#isLoggedIn
      ? element('bind', { xmlns: namespaces.bind })
      : element('mechanisms', { xmlns: namespaces.login }, element('mechanism', {}, 'ANONYMOUS'))
    this.send(element('stream:features', { 'xmlns:stream': namespaces.stream }, next))
  }

  /** The SASL name is ignored. The token decides. */
  #logIn(): void {
    this.#isLoggedIn = this.#access !== undefined
    if (this.#isLoggedIn) {
      this.send(element('success', { xmlns: namespaces.login }))
      return
    }
    const reason = element('text', {}, 'This token is not valid here')
    this.send(element('failure', { xmlns: namespaces.login }, element('not-allowed'), reason))
    this.#socket.close()
  }

  #bind(request: Element): void {
    this.address = `${randomUUID()}@${domains.members}/${this.access.endpointId}`
    const jid = element('jid', {}, this.address)
    this.send(resultOf(request, element('bind', { xmlns: namespaces.bind }, jid)))
  }
}

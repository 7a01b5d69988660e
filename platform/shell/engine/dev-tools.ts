import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events

interface Pending {
  method: string
  sessionId: string | undefined
  resolve(result: unknown): void
  reject(error: Error): void
}

interface Message {
  id?: number
  result?: unknown
  error?: { message: string }
  method?: string
  params?: unknown
  sessionId?: string
}

/** A client of Chromium's DevTools protocol over its two pipes. Messages are JSON, each terminated by a zero byte. */
export class DevTools {
  readonly #toEngine: Writable
  readonly #pending = new Map<number, Pending>()
  readonly #sessions = new Map<string | undefined, DevToolsSession>()
  #lastId = 0
  #parts: Buffer[] = []
  /** The session of the browser itself. */
  readonly browser: DevToolsSession

  constructor(toEngine: Writable, fromEngine: Readable) {
    this.#toEngine = toEngine
    toEngine.on('error', () => {}) // Reported when Chromium exits.
    fromEngine.on('data', (chunk: Buffer) => this.#read(chunk))
    this.browser = this.session(undefined)
    this.browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      const session = this.#sessions.get(sessionId)
      this.#sessions.delete(sessionId)
      // Chromium never answers commands whose target has closed.
      for (const [id, { method, sessionId: asked, reject }] of this.#pending) {
        if (asked !== sessionId) continue
        this.#pending.delete(id)
        reject(new Error(`${method}: its target has gone`))
      }
      session?.events.emit('ended')
    })
  }

  /** Returns the session of an attached page, worker or other target. */
  session(id: string | undefined): DevToolsSession {
    let session = this.#sessions.get(id)
    if (!session) {
      session = new DevToolsSession((method, params) => this.#send(method, params, id))
      this.#sessions.set(id, session)
    }
    return session
  }

  /** Rejects all pending and future commands. */
  end(reason: Error): void {
    for (const { reject } of this.#pending.values()) reject(reason)
    this.#pending.clear()
    this.#toEngine.destroy()
  }

  #send(method: string, params: unknown, sessionId: string | undefined): Promise<unknown> {
    const id = ++this.#lastId
    return new Promise((resolve, reject) => {
      if (this.#toEngine.destroyed) return reject(new Error(`The engine has ended: ${method}`))
      this.#pending.set(id, { method, sessionId, resolve, reject })
      this.#toEngine.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#parts.push(chunk.subarray(start, end))
      this.#receive(JSON.parse(Buffer.concat(this.#parts).toString()) as Message)
      this.#parts = []
      start = end + 1
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }

  #receive({ id, result, error, method, params, sessionId }: Message): void {
    if (id === undefined) {
      this.#sessions.get(sessionId)?.events.emit(method!, params)
      return
    }
    const pending = this.#pending.get(id)
    this.#pending.delete(id)
    if (error) pending?.reject(new Error(`${pending.method}: ${error.message}`))
    else pending?.resolve(result)
  }
}

type Send = (method: string, params: unknown) => Promise<unknown>

export class DevToolsSession {
  readonly #send: Send
  /** Emits the protocol's events, and "ended" when the target has closed. */
  readonly events = new EventEmitter().setMaxListeners(0)

  constructor(send: Send) {
    this.#send = send
  }

  send<Name extends keyof Commands>(
    method: Name,
    ...[params]: Commands[Name]['paramsType']
  ): Promise<Commands[Name]['returnType']> {
    return this.#send(method, params) as Promise<Commands[Name]['returnType']>
  }

  on<Name extends keyof Events>(event: Name, listener: (...params: Events[Name]) => void): this {
    this.events.on(event, listener)
    return this
  }

  once<Name extends keyof Events>(event: Name, listener: (...params: Events[Name]) => void): this {
    this.events.once(event, listener)
    return this
  }

  /** Evaluates an expression, awaits it if it is a promise, and returns the result by value. */
  async evaluate<Value>(expression: string, options: { userGesture?: boolean } = {}): Promise<Value> {
    const { result, exceptionDetails } = await this.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      ...options,
    })
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? String(exceptionDetails.exception?.value))
    }
    return result.value as Value
  }
}

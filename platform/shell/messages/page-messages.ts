import { randomBytes } from 'node:crypto'
import * as msgpackr from 'msgpackr'
import type { WebSocket } from 'ws'
import { createCodec } from './create-codec.ts'
import { createLink } from './create-link.ts'
import type { IpcMain, IpcMainEvent, MessagePage } from './ipc-main.ts'
import { MessagePortMain } from './message-port-main.ts'
import type { PageConnection } from './page-server.ts'

const codec = createCodec(msgpackr)

/** The main process's end of the connection to one page. */
export class PageMessages implements PageConnection {
  readonly secret = randomBytes(24).toString('base64url')
  readonly #contents: MessagePage
  /** The emitters that receive the page's messages, in order. */
  readonly #listeners: readonly IpcMain[]
  readonly #ports = new Map<number, MessagePortMain>()
  #socket: WebSocket | undefined
  #link = createLink((message) => this.#receive(message))
  /** The document at the other end of the link, once one has connected. */
  #documentId: string | undefined
  #lastPort = 0

  constructor(contents: MessagePage, listeners: readonly IpcMain[]) {
    this.#contents = contents
    this.#listeners = listeners
  }

  send(channel: string, args: unknown[], ports: readonly MessagePortMain[] = []): void {
    const ids = ports.map(() => ++this.#lastPort)
    this.#put('message', channel, args, ids)
    for (const [index, port] of ports.entries()) this.#adopt(ids[index]!, port)
  }

  connected(socket: WebSocket, documentId: string): void {
    if (documentId !== this.#documentId) this.disconnect()
    this.#documentId = documentId
    this.#closeSocket()
    this.#socket = socket
    socket.on('message', (data: Buffer, isBinary) => this.#link.receive(isBinary ? data : data.toString()))
    this.#link.attach(socket)
  }

  /** Closes the connection to the current document. The next document opens its own. */
  disconnect(): void {
    this.#closeSocket()
    for (const port of this.#ports.values()) port.close()
    this.#ports.clear()
    if (this.#documentId === undefined) return // What was sent so far still waits for a document.
    this.#documentId = undefined
    this.#link = createLink((message) => this.#receive(message))
  }

  answerNow(request: Uint8Array): Uint8Array {
    const [channel, args] = codec.decode(request) as [string, unknown[]]
    const event = this.#event()
    try {
      this.#emit(channel, event, args)
      return codec.encode(event.returnValue)
    } catch (error) {
      throwLater(error)
      return codec.encode(undefined)
    }
  }

  #closeSocket(): void {
    this.#socket?.removeAllListeners('message').terminate()
    this.#socket = undefined
  }

  #receive(message: Uint8Array): void {
    try {
      const [kind, ...args] = codec.decode(message) as [string, ...never[]]
      this.#arrivals[kind]?.(...args)
    } catch (error) {
      throwLater(error)
    }
  }

  readonly #arrivals: Record<string, (...args: never[]) => void> = {
    send: (channel: string, args: unknown[]) => this.#emit(channel, this.#event(), args),
    post: (channel: string, message: unknown, ids: number[]) => {
      const ports = ids.map((id) => {
        const [kept, given] = MessagePortMain.pair()
        this.#adopt(id, given)
        return kept
      })
      this.#emit(channel, this.#event(ports), [message])
    },
    invoke: (call: number, channel: string, args: unknown[]) => void this.#invoke(call, channel, args),
    port: (id: number, value: unknown) => this.#ports.get(id)?.postMessage(value),
    'port-closed': (id: number) => {
      this.#ports.get(id)?.close()
      this.#ports.delete(id)
    },
  }

  async #invoke(call: number, channel: string, args: unknown[]): Promise<void> {
    try {
      const handler = this.#listeners.map((listener) => listener.handlerOf(channel)).find((found) => found)
      if (!handler) throw new Error(`No handler registered for '${channel}'`)
      this.#put('answer', call, await handler({ sender: this.#contents }, ...(args as never[])))
    } catch (error) {
      this.#put('failure', call, `Error invoking remote method '${channel}': ${String(error)}`)
    }
  }

  #event(ports: MessagePortMain[] = []): IpcMainEvent {
    return { sender: this.#contents, ports, reply: (channel, ...args) => this.send(channel, args) }
  }

  #emit(channel: string, event: IpcMainEvent, args: unknown[]): void {
    for (const listener of this.#listeners) {
      // Emitting "error" without a listener would throw.
      if (listener.listenerCount(channel) > 0) listener.emit(channel, event, ...args)
    }
  }

  #adopt(id: number, port: MessagePortMain): void {
    this.#ports.set(id, port)
    port.bridge({
      message: (data) => this.#put('port', id, data),
      closed: () => {
        if (this.#ports.delete(id)) this.#put('port-closed', id)
      },
    })
  }

  #put(...message: unknown[]): void {
    this.#link.send(codec.encode(message))
  }
}

/** Rethrows a listener's error asynchronously, so that the page still gets its reply and its socket keeps working. */
function throwLater(error: unknown): void {
  setImmediate(() => {
    throw error
  })
}

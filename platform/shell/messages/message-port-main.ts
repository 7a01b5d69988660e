import { EventEmitter } from 'node:events'

interface Bridge {
  message(data: unknown): void
  closed(): void
}

/** One end of a message channel. Messages are queued until the other end is started. */
export class MessagePortMain extends EventEmitter<{
  message: [{ data: unknown; ports: MessagePortMain[] }]
  close: []
}> {
  #peer: MessagePortMain | undefined
  #isStarted = false
  #bridge: Bridge | undefined
  readonly #waiting: unknown[] = []

  static pair(): [MessagePortMain, MessagePortMain] {
    const [first, second] = [new MessagePortMain(), new MessagePortMain()]
    first.#peer = second
    second.#peer = first
    return [first, second]
  }

  postMessage(message: unknown): void {
    if (this.#peer) this.#peer.#receive(message)
  }

  start(): void {
    this.#isStarted = true
    for (const message of this.#waiting.splice(0)) this.#receive(message)
  }

  close(): void {
    const peer = this.#peer
    this.#peer = undefined
    if (!peer) return
    peer.#peer = undefined
    peer.#bridge?.closed()
    peer.emit('close')
    this.emit('close')
  }

  /** Transfers this end to a page, which receives its messages from now on. */
  bridge(bridge: Bridge): void {
    if (this.#bridge) throw new TypeError('A port can be handed over only once')
    this.#bridge = bridge
    this.start()
  }

  #receive(data: unknown): void {
    if (this.#bridge) this.#bridge.message(data)
    else if (this.#isStarted) this.emit('message', { data, ports: [] })
    else this.#waiting.push(data)
  }
}

export class MessageChannelMain {
  readonly port1: MessagePortMain
  readonly port2: MessagePortMain

  constructor() {
    ;[this.port1, this.port2] = MessagePortMain.pair()
  }
}

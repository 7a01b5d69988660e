/** What is needed of a WebSocket. */
export interface SendingSocket<Message> {
  readonly bufferedAmount: number
  send(message: Message, options: { fin: boolean }, onSent: () => void): void
}

/** What a waiting message takes of our memory beside its own bytes. */
export const messageBytes = 1000

/** Sends messages over a WebSocket, and knows the memory of those that haven't left this machine yet. */
export class UnsentMessages<Message = Uint8Array> {
  readonly #socket: SendingSocket<Message>
  #count = 0

  constructor(socket: SendingSocket<Message>) {
    this.#socket = socket
  }

  get bytes(): number {
    return this.#socket.bufferedAmount + messageBytes * this.#count
  }

  /** Without `fin`, the message goes on with the next one. */
  send(message: Message, fin = true): void {
    this.#count++
    this.#socket.send(message, { fin }, () => this.#count--)
  }
}

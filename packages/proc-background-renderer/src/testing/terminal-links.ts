import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'

type Frame = PeerMessage<'PAIRSHELL_PTY_EVENT'>

interface TerminalLink {
  /** Both ways together. */
  delayMs: number
  bytesPerSecond: number
}

/** The guests of a terminal by name. A frame waits for the end of the one before it on each guest's link. */
export class TerminalLinks<Name extends string = string> {
  /** How long each frame took to get through. */
  readonly queues: number[] = []
  readonly #links: Record<Name, TerminalLink>
  readonly #onArrival: (guest: Name, frame: Frame) => void
  readonly #freeAt = new Map<Name, number>()

  constructor(links: Record<Name, TerminalLink>, onArrival: (guest: Name, frame: Frame) => void) {
    this.#links = links
    this.#onArrival = onArrival
  }

  readonly guests = (): Name[] => Object.keys(this.#links) as Name[]

  readonly broadcast = (frame: Frame): void => {
    const bytes = Buffer.byteLength(JSON.stringify(frame.data))
    for (const guest of this.guests()) {
      const { delayMs, bytesPerSecond } = this.#links[guest]
      const now = performance.now()
      const end = Math.max(now, this.#freeAt.get(guest) ?? 0) + (1000 * bytes) / bytesPerSecond
      this.#freeAt.set(guest, end)
      this.queues.push(end - now)
      if (bytesPerSecond > 0) setTimeout(() => this.#onArrival(guest, frame), end - now + delayMs)
    }
  }
}

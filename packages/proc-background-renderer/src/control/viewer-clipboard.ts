import type { DesktopAppService } from '@orvelle/lib-ipc/contracts/desktop-app-service.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { Peer } from '../peers/peer.ts'
import { ChunkJoiner, chunkText, chunkTimeoutMs } from './text-chunks.ts'

const logger = rootLogger.namespace('clipboard').oncePerSecond()

type Member = Pick<Peer, 'scope' | 'user' | 'send'>

export type TextClipboard = Pick<DesktopAppService, 'getClipboardText' | 'writeClipboardText'>

/** Pastes into one member's shared windows, and copies out of them into the local clipboard. */
export class ViewerClipboard {
  readonly #sharer: Member
  readonly #clipboard: TextClipboard
  readonly #response: ChunkJoiner<number>
  #pasteCount = 0
  /** When each unanswered copy request was sent, the oldest first. */
  #requestTimes: number[] = []

  constructor(sharer: Member, clipboard: TextClipboard) {
    this.#sharer = sharer
    this.#clipboard = clipboard
    this.#response = new ChunkJoiner(sharer.scope, () =>
      logger.warn(
        'Received new copy response but a previous copy is currently being processed. Dropping the previous attempt.',
        { senderJid: sharer.user.jid },
      ),
    )
  }

  /** Sends the local clipboard's text. */
  async paste(wid: number): Promise<void> {
    const chunks = chunkText(await this.#clipboard.getClipboardText())
    const id = this.#pasteCount++
    for (const chunk of chunks) this.#sharer.send({ event: 'PASTE_TEXT_EVENT', wid, id, ...chunk })
  }

  copy(wid: number, cut: boolean): void {
    this.#requestTimes.push(Date.now())
    this.#sharer.send({ event: 'COPY_TEXT_REQUEST_EVENT', cut, wid })
  }

  /** Each request allows one response; otherwise any member could overwrite the clipboard at any time. */
  async receiveCopyResponse(chunk: PeerMessage<'COPY_TEXT_RESPONSE_EVENT'>): Promise<void> {
    if (!this.#response.isJoining(chunk.id) && !this.#takeRequest()) {
      logger.warn('Dropping a copy response that was not requested', { senderJid: this.#sharer.user.jid })
      return
    }
    const text = this.#response.add(chunk.id, chunk)
    if (text !== undefined) await this.#clipboard.writeClipboardText(text)
  }

  #takeRequest(): boolean {
    this.#requestTimes = this.#requestTimes.filter((time) => Date.now() - time <= chunkTimeoutMs)
    return this.#requestTimes.shift() !== undefined
  }
}

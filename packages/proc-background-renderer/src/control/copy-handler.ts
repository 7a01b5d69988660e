import { SerialTaskQueue } from '@orvelle/lib-base/serial-task-queue.ts'
import { withTimeout } from '@orvelle/lib-base/with-timeout.ts'
import type { ClipboardKeeper } from '@orvelle/lib-ipc/contracts/clipboard-keeper.ts'
import type { DesktopAppService } from '@orvelle/lib-ipc/contracts/desktop-app-service.ts'
import type { OrvelleNativeRemoteControl } from '@orvelle/lib-ipc/contracts/orvelle-native-remote-control.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { PeerHandlers } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { delay } from 'es-toolkit'
import type { Peer } from '../peers/peer.ts'
import { type ControlGrant, mayControl } from './control-grant.ts'
import { ChunkJoiner, chunkText } from './text-chunks.ts'

const logger = rootLogger.namespace('clipboard').oncePerSecond()

const shortestPasteMs = 200
const answerTimeoutMs = 2000
const copyDelayMs = 100
const copyPollMs = 20
const copyWaitMs = 1000

export interface ClipboardServices {
  injection: Pick<
    OrvelleNativeRemoteControl,
    'pasteTextToWid' | 'pasteTextIntoActiveWindow' | 'copyToClipboard' | 'copyToClipboardFromActiveWindow'
  >
  clipboard: Pick<DesktopAppService, 'getClipboardText'>
  keeper: ClipboardKeeper
}

type Viewer = Pick<Peer, 'scope' | 'user' | 'send'>

/**
 * Lets members paste into and copy out of what the local user shares. Both pass through the local clipboard, so they
 * run one at a time, and the user's own content is set aside meanwhile.
 */
export class CopyHandler {
  readonly #grant: ControlGrant
  readonly #services: ClipboardServices
  readonly #queue = new SerialTaskQueue()
  #copyCount = 0
  /** Whose copied text hasn't come yet, if it ever does. */
  #awaited: { viewer: Viewer; wid: number; pressedAt: number } | undefined

  constructor(grant: ControlGrant, services: ClipboardServices) {
    this.#grant = grant
    this.#services = services
  }

  /** A handler resolves once the program has the pasted text, or the key that copies. */
  handlersFor(viewer: Viewer): Pick<PeerHandlers, 'PASTE_TEXT_EVENT' | 'COPY_TEXT_REQUEST_EVENT'> {
    const paste = new ChunkJoiner<string>(viewer.scope, () =>
      logger.warn(
        "Received new paste response but the wid doesn't match with previous attempt. Dropping the previous attempt.",
        { senderJid: viewer.user.jid },
      ),
    )
    return {
      PASTE_TEXT_EVENT: async ({ wid, id, ...chunk }) => {
        if (!this.#allows(viewer, wid)) return paste.drop()
        const text = paste.add(`${wid} ${id}`, chunk)
        if (text !== undefined) await this.#withClipboard(viewer, wid, () => this.#paste(viewer, wid, text))
      },
      COPY_TEXT_REQUEST_EVENT: async ({ wid, cut }) => {
        if (!this.#allows(viewer, wid)) return
        const awaited = this.#awaited
        if (awaited?.viewer === viewer && awaited.wid === wid) {
          // In a terminal, members press the key again and again to end what runs there.
          awaited.pressedAt = Date.now()
          return void (await this.#pressCopy(viewer, wid, cut))
        }
        await new Promise<void>((onPressed) => {
          const copying = this.#withClipboard(viewer, wid, () => this.#copy(viewer, wid, cut, onPressed))
          void logger.errorIfFails('Failed to copy for a member', copying).then(onPressed)
        })
      },
    }
  }

  #allows({ scope, user }: Viewer, wid: number): boolean {
    const isAllowed = !scope.hasEnded && mayControl(this.#grant, wid)
    if (!isAllowed) logger.warn('Dropping a paste or copy that is not allowed', { senderJid: user.jid, wid })
    return isAllowed
  }

  /** The permission can end during any wait, so it is checked after each. */
  #withClipboard(viewer: Viewer, wid: number, work: () => Promise<void>): Promise<void> {
    const { keeper } = this.#services
    return this.#queue.add(async () => {
      if (!this.#allows(viewer, wid)) return
      await keeper.setAside()
      try {
        if (this.#allows(viewer, wid)) await work()
      } finally {
        await keeper.restore()
      }
    })
  }

  async #paste({ user: { jid } }: Viewer, wid: number, text: string): Promise<void> {
    const { injection } = this.#services
    const pasting = this.#grant.filteredWindows.sharedDisplay
      ? injection.pasteTextIntoActiveWindow(jid, text)
      : injection.pasteTextToWid(jid, wid, text)
    await Promise.all([
      withTimeout(pasting, answerTimeoutMs).catch((error: unknown) => logger.warn(`A paste failed: ${error}`, { wid })),
      delay(shortestPasteMs),
    ])
  }

  /** Returns whether the key went out. */
  async #pressCopy({ user: { jid } }: Viewer, wid: number, cut: boolean): Promise<boolean> {
    const { injection } = this.#services
    const copying = this.#grant.filteredWindows.sharedDisplay
      ? injection.copyToClipboardFromActiveWindow(jid, cut)
      : injection.copyToClipboard(jid, wid, cut)
    try {
      await withTimeout(copying, answerTimeoutMs)
      return true
    } catch (error) {
      logger.warn(`A copy failed: ${error}`, { wid })
      return false
    }
  }

  async #copy(viewer: Viewer, wid: number, cut: boolean, onPressed: () => void): Promise<void> {
    if (!(await this.#pressCopy(viewer, wid, cut))) return
    onPressed()
    const text = await this.#readFreshCopy(viewer, wid).finally(() => (this.#awaited = undefined))
    if (!this.#allows(viewer, wid)) return
    const id = this.#copyCount++
    for (const chunk of chunkText(text)) viewer.send({ event: 'COPY_TEXT_RESPONSE_EVENT', id, ...chunk })
  }

  /** Waits for a text that stays the same. The clipboard remains empty when the program had nothing to copy. */
  async #readFreshCopy(viewer: Viewer, wid: number): Promise<string> {
    const { clipboard } = this.#services
    const awaited = (this.#awaited = { viewer, wid, pressedAt: Date.now() })
    const ageMs = () => Date.now() - awaited.pressedAt
    await delay(copyDelayMs)
    let text = await clipboard.getClipboardText()
    let steps = 0
    while (ageMs() <= copyDelayMs + copyWaitMs) {
      const previous = text
      text = await clipboard.getClipboardText()
      if (text && text === previous && ageMs() >= copyDelayMs) break
      steps++
      await delay(copyPollMs)
    }
    logger.info('Finished reading from clipboard', { textLength: text.length, steps })
    return text
  }
}

import { ensureValue } from '@orvelle/lib-base/ensure-value.ts'
import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { FileTransferMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { sumBy } from 'es-toolkit'

const maxParticipants = 10
export const maxMessages = 700
const sweepIntervalMs = 60_000
const inactiveTimeoutMs = 300_000

export type Refusal = 'participant-limit' | 'queue-full' | 'memory-full'

interface Queue {
  waiting: FileTransferMessage[]
  isBusy: boolean
  lastActivityTime: number
}

/** Bounds each member's waiting file messages and hands them on one at a time, so that input gets through between. */
export class ParticipantQueues {
  readonly #scope: Scope
  readonly #memoryPerParticipant: number
  readonly #deliver: (message: FileTransferMessage, participantId: string) => void
  readonly #queues = new Map<string, Queue>()

  constructor(
    scope: Scope,
    memoryPerParticipant: number,
    deliver: (message: FileTransferMessage, participantId: string) => void,
  ) {
    this.#scope = scope
    this.#memoryPerParticipant = memoryPerParticipant
    this.#deliver = deliver
    scope.every(sweepIntervalMs, () => {
      for (const [id, { lastActivityTime }] of this.#queues) {
        if (Date.now() - lastActivityTime > inactiveTimeoutMs) this.#queues.delete(id)
      }
    })
  }

  /** An idle queue delivers the message at once. Returns why it was refused, if it was. */
  enqueueMessage(participantId: string, message: FileTransferMessage): Refusal | undefined {
    if (!this.#queues.has(participantId) && this.#queues.size >= maxParticipants) return 'participant-limit'
    const queue = ensureValue(this.#queues, participantId, () => ({ waiting: [], isBusy: false, lastActivityTime: 0 }))
    const { waiting } = queue
    queue.lastActivityTime = Date.now()
    if (waiting.length >= maxMessages) return 'queue-full'
    if (sumBy(waiting, estimatedSize) + estimatedSize(message) > this.#memoryPerParticipant) return 'memory-full'

    // Metadata and completions overtake the chunks that wait.
    const firstChunk = isChunk(message) ? -1 : waiting.findIndex(isChunk)
    waiting.splice(firstChunk < 0 ? waiting.length : firstChunk, 0, message)
    if (!queue.isBusy) this.#deliverNext(queue, participantId)
    return undefined
  }

  #deliverNext(queue: Queue, participantId: string): void {
    const message = queue.waiting.shift()
    queue.isBusy = message !== undefined
    if (!message) return
    this.#scope.after(0, () => this.#deliverNext(queue, participantId))
    this.#deliver(message, participantId)
  }
}

const isChunk = (message: FileTransferMessage) => message.event === 'FILE_TRANSFER_CHUNK'

function estimatedSize(message: FileTransferMessage): number {
  if (isChunk(message)) return 1.5 * message.chunkData.length
  return message.event === 'FILE_TRANSFER_METADATA' ? 1024 : 256
}

import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { FileTransferMessage, PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { maxBy } from 'es-toolkit'
import { logger } from '../logger.ts'

const transferTimeoutMs = 30_000
const timeoutCheckMs = transferTimeoutMs + 5000
const sweepIntervalMs = 60_000
/** Bounds the memory and the notices that one member can cause. A member sends two files at once, and some may stall. */
const maxFilesPerSender = 4

export type Chunk = PeerMessage<'FILE_TRANSFER_CHUNK'>
export type FileDescription = Omit<PeerMessage<'FILE_TRANSFER_METADATA'>, 'event' | 'chunkSize'>

export interface ReassemblyListener {
  onFile(file: File, description: FileDescription): void
  /** Only for transfers that a metadata message has opened. */
  onTimeout(description: FileDescription, receivedChunks: number): void
  /** The first chunk that we got isn't the file's first. */
  onMidTransferJoin(chunk: Chunk): void
}

interface IncomingTransfer {
  description: FileDescription
  chunks: Map<number, Uint8Array<ArrayBuffer>>
  receivedBytes: number
  lastChunkTime: number
}

/** Collects the chunks of incoming files. The peer messages' schema has limited their sizes and counts. */
export class FileReassembly {
  readonly #scope: Scope
  readonly #listener: ReassemblyListener
  readonly #transfers = new Map<string, IncomingTransfer>()
  /** The files that were reported as joined in the middle a short while ago, with their senders. */
  readonly #reported = new Map<string, string>()

  constructor(scope: Scope, listener: ReassemblyListener) {
    this.#scope = scope
    this.#listener = listener
    scope.every(sweepIntervalMs, () => {
      for (const [fileId, transfer] of this.#transfers) {
        if (silenceMs(transfer) > 2 * transferTimeoutMs) this.#transfers.delete(fileId)
      }
    })
  }

  handle(message: FileTransferMessage): void {
    try {
      if (message.event === 'FILE_TRANSFER_CHUNK') this.#takeChunk(message)
      else if (message.event === 'FILE_TRANSFER_METADATA') this.#takeMetadata(message)
      // A successful completion can overtake chunks, so it changes nothing.
      else if (!message.success) throw new Error(message.error ?? 'Transfer failed')
    } catch (error) {
      const { fileId } = message
      if (this.#transfers.delete(fileId)) logger.warn('File receive failed', { fileId, error: String(error) })
    }
  }

  #takeMetadata(description: FileDescription): void {
    const { fileId } = description
    if (this.#transfers.has(fileId)) return
    const transfer = this.#open(description)
    this.#scope.after(timeoutCheckMs, () => {
      if (this.#transfers.get(fileId) !== transfer || silenceMs(transfer) <= transferTimeoutMs) return
      this.#transfers.delete(fileId)
      this.#listener.onTimeout(description, transfer.chunks.size)
    })
  }

  #takeChunk(chunk: Chunk): void {
    const { fileId, chunkIndex, chunkData } = chunk
    const open = this.#transfers.get(fileId)
    if (chunkIndex >= (open?.description ?? chunk).totalChunks) return
    if (!open && chunkIndex > 0) return this.#reportJoin(chunk)

    const transfer = open ?? this.#open(chunk)
    const { description, chunks } = transfer
    transfer.lastChunkTime = Date.now()
    if (chunks.has(chunkIndex)) return
    const bytes = Uint8Array.from(atob(chunkData), (character) => character.charCodeAt(0))
    chunks.set(chunkIndex, bytes)
    transfer.receivedBytes += bytes.length

    const { fileName, fileType, fileSize, totalChunks } = description
    const isComplete = chunks.size === totalChunks
    if (transfer.receivedBytes > fileSize || (isComplete && transfer.receivedBytes < fileSize)) {
      throw new Error(`File size mismatch: expected ${fileSize}, got ${transfer.receivedBytes}`)
    }
    if (!isComplete) return
    this.#transfers.delete(fileId)
    const parts = Array.from({ length: totalChunks }, (_part, index) => chunks.get(index)!)
    this.#listener.onFile(new File(parts, fileName, { type: fileType }), description)
  }

  #open(description: FileDescription): IncomingTransfer {
    const ofSender = [...this.#transfers.values()].filter((open) => open.description.senderId === description.senderId)
    if (ofSender.length >= maxFilesPerSender) this.#transfers.delete(maxBy(ofSender, silenceMs)!.description.fileId)
    const transfer = { description, chunks: new Map(), receivedBytes: 0, lastChunkTime: Date.now() }
    this.#transfers.set(description.fileId, transfer)
    return transfer
  }

  #reportJoin(chunk: Chunk): void {
    const { fileId, senderId } = chunk
    const reportedCount = [...this.#reported.values()].filter((id) => id === senderId).length
    if (this.#reported.has(fileId) || reportedCount >= maxFilesPerSender) return
    this.#reported.set(fileId, senderId)
    this.#scope.after(transferTimeoutMs, () => this.#reported.delete(fileId))
    this.#listener.onMidTransferJoin(chunk)
  }
}

const silenceMs = ({ lastChunkTime }: IncomingTransfer) => Date.now() - lastChunkTime

import type { ChatMessage, FileTransferChunk, FileTransferMetadata } from '@orvelle/lib-ipc/contracts/types/chat.ts'
import { DataChannelEvent, type PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { ChatWireMessage } from '../chat/chat-wire-message.ts'
import { fitsRoomMessage } from '../conference/message-limits.ts'
import { JitsiBackendBase } from './jitsi-backend-base.ts'

const chunkSize = 8192

/** Adds the chat and its files, which only the capture conference carries. */
export abstract class ChatBackendBase extends JitsiBackendBase {
  async sendChatMessage({ id, text, replyToMessageId, replyContext }: ChatMessage): Promise<boolean> {
    if (!this.#canSend('message', id)) return false
    const channel = this.conference?.jitsiConference.rtc?._channel
    if (channel && !channel.isOpen()) {
      this.logger.warn('[CHAT] Bridge channel not open, cannot send message', { id })
      return false
    }
    const deviceId = await this.#deviceId()
    return this.#sendToRoom('message', id, {
      type: 'chat-text',
      id,
      text: deviceId ? `[DEVICE-ID:${deviceId}]${text}` : text,
      senderName: this.conference?.jitsiConference.room?.getFromPresence('nick')?.value ?? null,
      replyToMessageId,
      replyContext,
    })
  }

  async sendChatMessageEdit({ id, text, replyToMessageId }: ChatMessage): Promise<boolean> {
    const timestamp = new Date().toISOString()
    const edit = { type: 'chat-edit', originalMessageId: id, newText: text, timestamp, replyToMessageId } as const
    return this.#sendToRoom('edit', id, edit)
  }

  async sendChatMessageDelete(messageId: string): Promise<boolean> {
    const timestamp = new Date().toISOString()
    return this.#sendToRoom('delete', messageId, { type: 'chat-delete', originalMessageId: messageId, timestamp })
  }

  async isFileTransferAvailable(): Promise<boolean> {
    const conference = this.conference?.jitsiConference
    return conference?.isJoined() === true && conference.getConnectionState() === 'connected'
  }

  async sendFileTransferMetadata(to: string, metadata: FileTransferMetadata): Promise<void> {
    await this.#assertFileTransfer()
    const { transferId, fileName, fileSize, fileType, totalChunks, senderName, messageId } = metadata
    this.#sendFile(to, {
      event: DataChannelEvent.FILE_TRANSFER_METADATA,
      fileId: transferId,
      fileName,
      fileSize,
      fileType: fileType || 'application/octet-stream',
      totalChunks,
      senderId: this.conference!.id(),
      senderName,
      chunkSize,
      messageId,
    })
  }

  async sendFileTransferData(to: string, data: Uint8Array, chunk: FileTransferChunk): Promise<void> {
    await this.#assertFileTransfer()
    const { transferId, chunkIndex, totalChunks, isLastChunk } = chunk
    const { fileName, fileSize, fileType, senderId, senderName, messageId } = chunk
    this.#sendFile(to, {
      event: DataChannelEvent.FILE_TRANSFER_CHUNK,
      fileId: transferId,
      chunkIndex,
      totalChunks,
      chunkData: btoa(String.fromCharCode(...data)),
      isLastChunk,
      fileName,
      fileSize,
      fileType,
      senderId,
      senderName,
      messageId,
    })
  }

  async sendFileTransferComplete(to: string, transferId: string, success: boolean): Promise<void> {
    const error = success ? {} : { error: 'Transfer failed' }
    this.#sendFile(to, { event: DataChannelEvent.FILE_TRANSFER_COMPLETE, fileId: transferId, success, ...error })
  }

  /** Returns whether the library accepted the message. The chat keeps its own copy either way. */
  #sendToRoom(kind: string, id: string, message: ChatWireMessage): boolean {
    if (!this.#canSend(kind, id)) return false
    try {
      const text = JSON.stringify(message)
      if (!fitsRoomMessage(text)) throw new Error('The message is too large')
      this.conference?.jitsiConference.sendTextMessage(text)
      return true
    } catch (error) {
      this.logger.error(`[CHAT] Error broadcasting ${kind}`, { id, error })
      return false
    }
  }

  #canSend(kind: string, id: string): boolean {
    const isJoined = this.conference?.isJoined ?? false
    if (!isJoined) this.logger.warn(`[CHAT] Conference not joined, cannot send ${kind}`, { id })
    return isJoined
  }

  async #deviceId(): Promise<string | null> {
    try {
      return (await this.sessionAPI?.getDeviceId()) ?? null
    } catch (error) {
      this.logger.warn('[CHAT] Failed to get device ID for message embedding', { error })
      return null
    }
  }

  async #assertFileTransfer(): Promise<void> {
    if (!(await this.isFileTransferAvailable())) {
      throw new Error('File transfer unavailable - not connected to conference bridge')
    }
  }

  #sendFile(to: string, message: PeerMessage): void {
    if (!this.conference) throw new Error('No conference available')
    this.conference.sendDataChannelMessage(to, message)
  }
}

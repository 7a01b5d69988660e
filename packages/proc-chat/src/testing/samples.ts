import type { Message, MessageAttachment } from '../messages/message.ts'
import type { Chunk } from '../transfer/file-reassembly.ts'

export const today = '2026-07-12T12:00:00.000Z'

export const message = (id: string, more?: Partial<Message>): Message => ({
  id,
  sender: 'Ann',
  text: id,
  timestamp: today,
  ...more,
})

export const attachment = (id: string, more?: Partial<MessageAttachment>): MessageAttachment => ({
  id,
  name: 'a.txt',
  size: 1,
  type: 'text/plain',
  ...more,
})

/** A record as the hub delivers it; a content that is no string travels as JSON. */
export const record = (messageId: unknown, content: unknown, more?: object) => ({
  participantId: 'ann',
  nickname: 'Ann',
  messageId,
  timestamp: today,
  message: typeof content === 'string' ? content : JSON.stringify(content),
  ...more,
})

/** A chunk of a file of two bytes in two chunks. */
export const chunk = (chunkIndex: number, text: string, more?: Partial<Chunk>): Chunk => ({
  event: 'FILE_TRANSFER_CHUNK',
  fileId: 'f',
  fileName: 'a.txt',
  fileType: 'text/plain',
  fileSize: 2,
  totalChunks: 2,
  senderId: 'You',
  senderName: 'You',
  messageId: 'm',
  chunkIndex,
  chunkData: btoa(text),
  isLastChunk: chunkIndex === 1,
  ...more,
})

export interface ChatReplyContext {
  senderName: string
  textSnippet: string
  timestamp: string
}

export interface ChatMessage {
  id: string
  text: string
  replyToMessageId?: string
  replyContext?: ChatReplyContext
}

/** A chat text, edit, deletion or piece of a file on its way to the chat window. */
export interface RoutedChatRecord {
  participantId: string
  message: string
  timestamp: string
  nickname: string
  isGuest?: boolean
  messageId: string
  currentUserId: string
  replyToMessageId?: string
  replyContext?: ChatReplyContext
  sessionId?: string
}

export interface FileTransferMetadata {
  transferId: string
  fileName: string
  fileSize: number
  fileType: string
  totalChunks: number
  senderName: string
  messageId: string
}

/** Describes one chunk; its bytes travel beside it. */
export interface FileTransferChunk extends FileTransferMetadata {
  chunkIndex: number
  isLastChunk: boolean
  senderId: string
}

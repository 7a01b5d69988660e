interface ChatReplyContext {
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
  /** The sender's endpoint id. */
  participantId: string
  /** The sender's account, if the conference server vouches for it. */
  authorId?: string
  message: string
  timestamp: string
  nickname: string
  isGuest?: boolean
  messageId: string
  /** The local user's endpoint id and account. */
  currentUserId: string
  currentAuthorId?: string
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

/** Describes one chunk; its bytes are sent separately. */
export interface FileTransferChunk extends FileTransferMetadata {
  chunkIndex: number
  isLastChunk: boolean
  senderId: string
}

/** An attachment that is named by its address and isn't on this machine. */
export interface LinkedAttachment {
  name?: string
  size?: number
  type?: string
  url?: string
  previewDataURL?: string
  previewURL?: string
}

/** A message from outside the session, which only the local chat window shows. */
export interface InjectionRequest {
  senderName: string
  message: string
  attachments?: LinkedAttachment[]
}

export type InjectionResult = { success: true; messageId: string } | { success: false; error: string }

export interface InjectedChatMessage {
  id: string
  sender: string
  text: string
  timestamp: string
  attachments?: (LinkedAttachment & { id: string; name: string; size: number; type: string })[]
  metadata: { source: 'injected'; injectedAt: string }
}

export interface ChatSessionStats {
  sessionDurationMs: number
  sessionDurationMinutes: number
  messagesSent: number
  messagesEdited: number
  messagesDeleted: number
  messagesReplied: number
  attachmentsSent: number
  attachmentsTotalSizeBytes: number
  attachmentsAvgSizeBytes: number
  voiceMessagesSent: number
  voiceMessagesAvgDurationSecs: number
  messageFilesTotalSizeBytes: number
  todayAttachmentsSizeBytes: number
}

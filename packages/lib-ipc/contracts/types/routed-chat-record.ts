import type { ChatReplyContext } from './chat-reply-context.ts'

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

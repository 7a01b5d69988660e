import type { ChatReplyContext } from './chat-reply-context.ts'

export interface ChatMessage {
  id: string
  text: string
  replyToMessageId?: string
  replyContext?: ChatReplyContext
}

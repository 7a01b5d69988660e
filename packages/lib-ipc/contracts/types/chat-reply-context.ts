export interface ChatReplyContext {
  senderName: string
  textSnippet: string
  timestamp: string
}

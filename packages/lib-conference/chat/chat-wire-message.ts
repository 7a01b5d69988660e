import type { ChatReplyContext } from '@orvelle/lib-ipc/contracts/types/chat.ts'

/** What travels as JSON in a group message of the capture conference. */
export type ChatWireMessage =
  | {
      type: 'chat-text'
      id: string
      /** Begins with the sender's device marker. */
      text: string
      senderName: string | null
      replyToMessageId?: string
      replyContext?: ChatReplyContext
    }
  | { type: 'chat-edit'; originalMessageId: string; newText: string; timestamp: string; replyToMessageId?: string }
  | { type: 'chat-delete'; originalMessageId: string; timestamp: string }

/** The message in a text of another member; nothing if it is of another kind, which is then meant as it stands. */
export function parseChatMessage(text: string): ChatWireMessage | undefined {
  const message = parseRecord(text)
  const hasTexts = (...names: string[]) => names.every((name) => typeof message?.[name] === 'string')
  const isKnown =
    (message?.type === 'chat-text' && hasTexts('text')) ||
    (message?.type === 'chat-edit' && hasTexts('originalMessageId', 'newText', 'timestamp')) ||
    (message?.type === 'chat-delete' && hasTexts('originalMessageId', 'timestamp'))
  return isKnown ? (message as ChatWireMessage) : undefined
}

function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text)
    return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : undefined
  } catch {
    return undefined // other clients send plain text
  }
}

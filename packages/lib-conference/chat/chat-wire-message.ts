import * as v from 'valibot'

/** A field of the wrong type counts as absent. */
export const lenient = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.optional(schema), undefined)
export const textOrEmpty = v.fallback(v.string(), '')

export const replyContext = v.object({ senderName: textOrEmpty, textSnippet: textOrEmpty, timestamp: textOrEmpty })

const change = { originalMessageId: v.string(), timestamp: lenient(v.string()) }

/** The JSON payload of a group message in the capture conference. */
const chatWireMessage = v.variant('type', [
  v.object({
    type: v.literal('chat-text'),
    id: v.optional(v.string()),
    /** Begins with the sender's device marker. */
    text: v.string(),
    senderName: v.fallback(v.nullable(v.string()), null),
    replyToMessageId: lenient(v.string()),
    replyContext: lenient(replyContext),
  }),
  v.object({ type: v.literal('chat-edit'), ...change, newText: v.string(), replyToMessageId: lenient(v.string()) }),
  v.object({ type: v.literal('chat-delete'), ...change }),
])

export type ChatWireMessage = v.InferOutput<typeof chatWireMessage>

/** Returns undefined for anything else, such as the plain text of other clients. */
export function parseChatMessage(input: unknown): ChatWireMessage | undefined {
  const result = v.safeParse(chatWireMessage, input)
  return result.success ? result.output : undefined
}

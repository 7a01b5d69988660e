import { parseJson } from '@orvelle/lib-base/text.ts'
import { lenient, replyContext } from '@orvelle/lib-conference/chat/chat-wire-message.ts'
import * as v from 'valibot'
import { matchAttachments } from './match-attachments.ts'
import { announcedAttachment, type Message, type MessageAttachment } from './message.ts'

// On the wire a text begins with up to three markers: the sender's device, the quoted message and the attachments.

const deviceMarker = /\[DEVICE-ID:([\w-]+)\]/
const replyMarker = { label: '[REPLY-META:', opening: '{', closing: '}' }
const attachmentMarker = { label: '[ATTACHMENT-META:', opening: '[', closing: ']' }
type Marker = typeof replyMarker
/** Each attachment is drawn, and one text has room for twenty thousand empty ones. */
const maxAttachments = 100

const reply = v.object({ id: lenient(v.string()), ...replyContext.entries })
export type Reply = v.InferOutput<typeof reply>

/** The text without the device marker, which the main process adds. */
export function writeMarkers({ text, attachments = [], replyToMessageId, replyContext }: Message): string {
  const announced = attachments.map((attachment) => v.parse(announcedAttachment, attachment))
  const replyText =
    replyToMessageId && replyContext ? write(replyMarker, { id: replyToMessageId, ...replyContext }) : ''
  return replyText + (announced.length > 0 ? write(attachmentMarker, announced) : '') + text
}

/** A "]" inside a string would end the marker early. */
function write({ label }: Marker, content: unknown): string {
  const escapeBrackets = (literal: string) => literal.replaceAll(']', '\\u005d')
  return `${label}${JSON.stringify(content).replace(/"(?:[^"\\]|\\.)*"/g, escapeBrackets)}]`
}

export const readDeviceMarker = (text: string) => ({
  text: text.replace(deviceMarker, ''),
  deviceId: deviceMarker.exec(text)?.[1],
})

/** A marker whose content doesn't parse stays in the text. */
export function readMarkers(wireText: string): { text: string; reply?: Reply; attachments?: MessageAttachment[] } {
  const replied = find(replyMarker, wireText)
  const parsedReply = v.safeParse(reply, replied?.content)
  const text = replied && parsedReply.success ? (replied.before + replied.after).trim() : wireText
  const attached = find(attachmentMarker, text)
  const attachments = placeholdersOf(attached?.content)
  return {
    text: attached && attachments ? (attached.before + attached.after).trim() : text,
    reply: parsedReply.success ? parsedReply.output : undefined,
    attachments,
  }
}

/** Earlier versions stored the attachment marker with the text. Returns the same message when it has none. */
export function withoutStoredMarker(message: Message): Message {
  const found = find(attachmentMarker, message.text)
  if (!found) return message
  const prefix = '[chat-text]'
  const trimmed = found.before.trimEnd()
  const text = (trimmed.endsWith(prefix) ? trimmed.slice(0, -prefix.length) : found.before) + found.after
  const placeholders = placeholdersOf(found.content)
  if (!placeholders?.length) return { ...message, text }
  return { ...message, text, attachments: matchAttachments(placeholders, message.attachments ?? []) }
}

/** Searches by position, as a pattern would take quadratic time on a text full of unclosed markers. */
function find({ label, opening, closing }: Marker, text: string) {
  const start = text.indexOf(label + opening)
  const end = start < 0 ? -1 : text.indexOf(`${closing}]`, start + label.length)
  if (end < 0) return undefined
  const content = parseJson(text.slice(start + label.length, end + 1))
  return { before: text.slice(0, start), content, after: text.slice(end + 2) }
}

function placeholdersOf(content: unknown): MessageAttachment[] | undefined {
  if (!Array.isArray(content)) return undefined
  return content.slice(0, maxAttachments).flatMap((item) => {
    const result = v.safeParse(announcedAttachment, item)
    return result.success ? [result.output] : []
  })
}

import type { MessageAttachment } from './message.ts'

/** From the surest to the weakest sign that two entries mean the same file. Files of one message can share a name. */
const rounds: ((one: MessageAttachment, other: MessageAttachment) => boolean)[] = [
  (one, other) => one.id === other.id,
  (one, other) => one.name === other.name && one.size === other.size,
  (one, other) => one.name === other.name,
]

/** The placeholders of a chat text, each with what is known of its file. Every known attachment is used once. */
export function matchAttachments(placeholders: MessageAttachment[], known: MessageAttachment[]): MessageAttachment[] {
  const unused = [...known]
  const matches = new Map<MessageAttachment, MessageAttachment>()
  for (const isSame of rounds) {
    for (const placeholder of placeholders.filter((each) => !matches.has(each))) {
      const index = unused.findIndex((attachment) => isSame(placeholder, attachment))
      if (index >= 0) matches.set(placeholder, unused.splice(index, 1)[0]!)
    }
  }
  return placeholders.map((placeholder) => {
    const match = matches.get(placeholder)
    return {
      ...placeholder,
      filePath: match?.filePath || undefined,
      isVoiceMessage: match?.isVoiceMessage || placeholder.isVoiceMessage,
      duration: placeholder.duration ?? match?.duration,
    }
  })
}

/** Puts a received file in the place of its placeholder, or at the end. */
export function withReceivedFile(attachments: MessageAttachment[], file: MessageAttachment): MessageAttachment[] {
  for (const isSame of rounds) {
    const index = attachments.findIndex((entry) => !entry.filePath && isSame(entry, file))
    const entry = attachments[index]
    if (entry)
      return attachments.with(index, { ...file, isVoiceMessage: entry.isVoiceMessage, duration: entry.duration })
  }
  return [...attachments, file]
}

import type { Message, MessageAttachment } from './message.ts'

const cut = (text: string, length: number) => (text.length > length ? `${text.slice(0, length - 3)}...` : text)

/** One line that stands for a message in the reply banner and in the quote that others see. */
export function replyPreview({ text, attachments = [] }: Message): string {
  return [cut(text.trim(), 80), attachmentSummary(attachments)].filter(Boolean).join(' • ') || '[Empty message]'
}

function attachmentSummary([first, ...more]: MessageAttachment[]): string {
  if (!first) return ''
  return `${iconOf(first)} ${cut(first.name || 'file', 25)}${more.length > 0 ? ` (+${more.length} more)` : ''}`
}

function iconOf({ name, type }: MessageAttachment): string {
  if (type.startsWith('image/')) return '🖼️'
  if (type.startsWith('audio/') || name.includes('voice-')) return '🎙️'
  if (type.startsWith('video/')) return '🎬'
  return type.includes('pdf') ? '📄' : '📎'
}

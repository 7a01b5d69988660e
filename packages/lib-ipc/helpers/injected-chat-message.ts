import { timedId } from '@orvelle/lib-base/text.ts'
import type { InjectedChatMessage, InjectionRequest } from '../contracts/types/chat.ts'

export function injectedChatMessage({ senderName, message, attachments }: InjectionRequest): InjectedChatMessage {
  const id = timedId('injected')
  const now = new Date().toISOString()
  return {
    id,
    sender: senderName,
    text: message,
    timestamp: now,
    attachments: attachments?.map(({ name, size, type, url, previewDataURL, previewURL }, index) => ({
      id: `${id}_att_${index}`,
      name: name || 'attachment',
      size: size ?? 0,
      type: type || 'application/octet-stream',
      url,
      previewDataURL,
      previewURL,
    })),
    metadata: { source: 'injected', injectedAt: now },
  }
}

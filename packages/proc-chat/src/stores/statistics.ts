import { defineStore } from 'pinia'
import { hub } from '../clients.ts'
import { parseDuration } from '../format/labels.ts'
import { logger } from '../logger.ts'
import type { Message } from '../messages/message.ts'
import { useHistory } from './history.ts'

const newCounters = () => ({
  sessionStartTime: Date.now(),
  messagesSent: 0,
  messagesEdited: 0,
  messagesDeleted: 0,
  messagesReplied: 0,
  attachmentsSent: 0,
  attachmentsTotalSize: 0,
  voiceMessagesSent: 0,
  voiceMessagesTotalDurationSecs: 0,
})

const average = (total: number, count: number) => (count > 0 ? Math.round(total / count) : 0)

/** Counts what the user does in the chat, and reports it at the end of a session. */
export const useStatistics = defineStore('statistics', () => {
  const history = useHistory()
  let counters = newCounters()

  function count(name: 'messagesEdited' | 'messagesDeleted'): void {
    counters[name]++
  }

  function countSent({ replyToMessageId, attachments = [] }: Message): void {
    counters.messagesSent++
    if (replyToMessageId) counters.messagesReplied++
    for (const { size, isVoiceMessage, duration } of attachments) {
      counters.attachmentsSent++
      counters.attachmentsTotalSize += size
      if (isVoiceMessage) counters.voiceMessagesSent++
      counters.voiceMessagesTotalDurationSecs += parseDuration(duration)
    }
  }

  function restart(): void {
    counters = newCounters()
  }

  async function report(): Promise<void> {
    const { sessionStartTime, attachmentsTotalSize, voiceMessagesSent, voiceMessagesTotalDurationSecs, ...counts } =
      counters
    const sessionDurationMs = Date.now() - sessionStartTime
    restart()
    await history.savePending()
    const sizes = await logger.errorIfFails('Failed to get storage info for telemetry', history.storage().sizes())
    hub.send('chat-session-stats', {
      sessionDurationMs,
      sessionDurationMinutes: Math.round(sessionDurationMs / 60_000),
      ...counts,
      attachmentsTotalSizeBytes: attachmentsTotalSize,
      attachmentsAvgSizeBytes: average(attachmentsTotalSize, counts.attachmentsSent),
      voiceMessagesSent,
      voiceMessagesAvgDurationSecs: average(voiceMessagesTotalDurationSecs, voiceMessagesSent),
      ...(sizes ?? { messageFilesTotalSizeBytes: 0, todayAttachmentsSizeBytes: 0 }),
    })
  }

  return { count, countSent, restart, report }
})

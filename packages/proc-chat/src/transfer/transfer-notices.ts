import { timedId } from '@orvelle/lib-base/text.ts'
import type { FileTransferMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { type Message, now } from '../messages/message.ts'
import type { Chunk, FileDescription } from './file-reassembly.ts'
import { maxMessages } from './participant-queues.ts'

/** What the user is told about a file that won't arrive: once in a box, and permanently in the list. */
export interface TransferNotice {
  alert: string
  entry: Message
}

export function timeoutNotice({ fileName, totalChunks }: FileDescription, receivedChunks: number): TransferNotice {
  const percent = Math.round((receivedChunks / totalChunks) * 100) || 0
  const [cause, advice] =
    percent > 0
      ? [
          'Connection failure',
          'The transfer was interrupted due to a network connection failure.\n' +
            'Please ask the sender to resend the file when the connection is stable.',
        ]
      : [
          'No response from sender',
          'No response from sender.\nPlease check if the sender is still connected and ask them to resend.',
        ]
  const progress = `Progress: ${receivedChunks}/${totalChunks} chunks (${percent}%)`
  const text = `⏰ File transfer timeout: ${fileName} (${percent}% received). Cause: ${cause}.`
  return {
    alert: `File Transfer Timeout\n\nFile: ${fileName}\n${progress}\n\n${advice}`,
    entry: systemEntry('timeout', 'transfer-timeout', text),
  }
}

export function midTransferNotice({ fileName, chunkIndex, totalChunks }: Chunk): TransferNotice {
  const text = `🚫 Incomplete file transfer detected and dropped: ${fileName}. Please ask sender to resend.`
  return {
    alert: [
      'File Transfer Incomplete\n',
      'You joined during an active file transfer.',
      `File: ${fileName}`,
      `Started receiving at chunk: ${chunkIndex}/${totalChunks}\n`,
      'Partial chunks have been automatically dropped to prevent corruption.',
      'Please ask the sender to resend the file.',
    ].join('\n'),
    entry: systemEntry('mid-transfer', 'mid-transfer-join', text),
  }
}

const messageTypes = {
  FILE_TRANSFER_METADATA: 'file-metadata',
  FILE_TRANSFER_CHUNK: 'file-chunk',
  FILE_TRANSFER_COMPLETE: 'file-complete',
}

export const overloadAlert = (participantId: string, { event }: FileTransferMessage): string =>
  [
    'Message processing overloaded for participant.\n',
    `Participant: ${participantId}`,
    `Message Type: ${messageTypes[event]}`,
    `Queue: ${maxMessages}/${maxMessages}`,
  ].join('\n')

const systemEntry = (idPrefix: string, type: string, text: string): Message => ({
  id: timedId(idPrefix),
  sender: 'System',
  text,
  timestamp: now(),
  participantId: 'system',
  metadata: { isGuest: false, source: 'system', type },
})

import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { PeerMessageEnvelope } from '../peer/peer-message.ts'
import type { PingResult } from './types/session.ts'
import type { RoutedChatRecord } from './types/chat.ts'

/** The background process's own service, where the conferences deliver what they receive. */
export interface Main {
  receiveFromDataChannel(envelope: PeerMessageEnvelope): Promise<void>
  tryCrashDataChannel(): Promise<void>
  sendPings(): Promise<PingResult[]>
  /** Reports whether the member has a desktop track in the capture conference. */
  setVideoTrackStatus(jid: string, hasTrack: boolean): Promise<void>
  healthCheck(): Promise<boolean>
  receiveChatMessage(record: RoutedChatRecord): Promise<void>
}

export const main = defineService<Main>('main', {
  receiveFromDataChannel: 'function',
  tryCrashDataChannel: 'function',
  sendPings: 'function',
  setVideoTrackStatus: 'function',
  healthCheck: 'function',
  receiveChatMessage: 'function',
})

export const mainClient = windowHosted(main, 'main', { timeoutMs: 30_000 })

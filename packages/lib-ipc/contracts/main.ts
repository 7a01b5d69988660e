import type { PeerMessageEnvelope } from '../peer/peer-message.ts'
import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { RoutedChatRecord } from './types/chat.ts'
import type { PingResult } from './types/session.ts'

/** The background process's own service, where the conferences deliver what they receive. */
export const main = service('main', {
  receiveFromDataChannel: call<(envelope: PeerMessageEnvelope) => Promise<void>>(),
  tryCrashDataChannel: call<() => Promise<void>>(),
  sendPings: call<() => Promise<PingResult[]>>(),
  /** Reports whether the member has a desktop track in the capture conference. */
  setVideoTrackStatus: call<(jid: string, hasTrack: boolean) => Promise<void>>(),
  healthCheck: call<() => Promise<boolean>>(),
  receiveChatMessage: call<(record: RoutedChatRecord) => Promise<void>>(),
})
export type Main = Api<typeof main>

export const mainClient = windowHosted(main, 'main', { timeoutMs: 30_000 })

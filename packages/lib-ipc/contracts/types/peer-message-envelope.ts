import type { PeerMessage } from './peer-message.ts'

export interface PeerMessageEnvelope {
  /** The receiver's endpoint id; empty for everybody. */
  to: string
  from: string
  msgPayload: PeerMessage
  /** The sender's clock in milliseconds. */
  timestamp: number
}

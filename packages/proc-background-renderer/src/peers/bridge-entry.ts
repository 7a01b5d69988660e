import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import {
  DataChannelEvent,
  type FileTransferMessage,
  type PeerMessageEnvelope,
} from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { Peers } from './peers.ts'

const logger = rootLogger.namespace('peers')

interface BridgeEntryDeps {
  peers: Pick<Peers, 'get'>
  isDisplayChanging(): boolean
  receiveFile(message: FileTransferMessage, sender: SessionUser): void
}

/** Takes the peer messages that the two conferences receive. Messages on a direct channel bypass it. */
export const bridgeEntry = ({ peers, isDisplayChanging, receiveFile }: BridgeEntryDeps) => ({
  receiveFromDataChannel(envelope: PeerMessageEnvelope): void {
    const peer = peers.get(envelope.from)
    if (!peer) return
    const message = envelope.msgPayload
    switch (message.event) {
      case DataChannelEvent.FILE_TRANSFER_METADATA:
      case DataChannelEvent.FILE_TRANSFER_CHUNK:
      case DataChannelEvent.FILE_TRANSFER_COMPLETE:
        return receiveFile(message, peer.user)
      case DataChannelEvent.WINDOW_BOUNDS_EVENT:
        // Without a video there is nothing to show in a window. Empty bounds pass, so that pair windows close.
        if (!peer.hasDesktopTrack && (message.positions.length > 0 || message.sharedDisplay)) return
        if (isDisplayChanging()) return logger.warn('Display change in progress, dropping WINDOW_BOUNDS_EVENT messages')
    }
    peer.channel.receive(envelope)
  },
})

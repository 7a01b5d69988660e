import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { SurfaceType } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import {
  DataChannelEvent,
  type FileTransferMessage,
  type PeerMessage,
  type PeerMessageEnvelope,
} from '@orvelle/lib-ipc/peer/peer-message.ts'
import type { Peers } from './peers.ts'

const logger = rootLogger.namespace('peers').oncePerSecond()

interface BridgeEntryDeps {
  peers: Pick<Peers, 'get' | 'logUndelivered'>
  isDisplayChanging(): boolean
  receiveFile(message: FileTransferMessage, sender: SessionUser): void
}

/** Takes the peer messages that the two conferences receive. Messages on a direct channel bypass it. */
export const bridgeEntry = ({ peers, isDisplayChanging, receiveFile }: BridgeEntryDeps) => ({
  receiveFromDataChannel(envelope: PeerMessageEnvelope): void {
    const peer = peers.get(envelope.from)
    const message = envelope.msgPayload
    if (!peer?.parts) return peers.logUndelivered(envelope.from, message.event)
    switch (message.event) {
      case DataChannelEvent.FILE_TRANSFER_METADATA:
      case DataChannelEvent.FILE_TRANSFER_CHUNK:
      case DataChannelEvent.FILE_TRANSFER_COMPLETE:
        return receiveFile(message, peer.user)
      case DataChannelEvent.WINDOW_BOUNDS_EVENT:
        if (!peer.hasDesktopTrack && needsVideo(message)) return
        if (isDisplayChanging()) return logger.warn('Display change in progress, dropping WINDOW_BOUNDS_EVENT messages')
    }
    peer.channel.receive(envelope)
  },
})

/** Terminals come as text, and empty bounds must pass so that pair windows close. */
function needsVideo({ positions, sharedDisplay }: PeerMessage<'WINDOW_BOUNDS_EVENT'>): boolean {
  return sharedDisplay !== undefined || positions.some(({ surfaceType }) => surfaceType !== SurfaceType.TERMINAL)
}

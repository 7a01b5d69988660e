import type { Scope } from '@orvelle/lib-base/scope.ts'
import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { PeerMessage } from '@orvelle/lib-ipc/peer/peer-message.ts'
import { RtcPeer } from './rtc-peer.ts'

const logger = rootLogger.namespace('direct-data-channel')
const memberLogger = logger.oncePerSecond()
const loggedSendErrorInterval = 10

interface DirectChannelOptions {
  user: Pick<SessionUser, 'jid' | 'uid'>
  polite: boolean
  /** Sends a negotiation message over the bridge. */
  signal(message: PeerMessage): void
  onOpen(): void
  onMessage(text: string): void
}

/**
 * One attempt at a direct connection to a member. Each side creates a data channel and sends on the other's once it
 * has arrived, so both are listened to. The scope ends when either closes or fails.
 */
export class DirectDataChannel {
  readonly #scope: Scope
  readonly #options: DirectChannelOptions
  readonly #peer: RtcPeer
  #outgoing: RTCDataChannel
  #sendErrors = 0

  constructor(scope: Scope, options: DirectChannelOptions) {
    const { user, polite } = options
    logger.info('Attempting to open peer-to-peer data channel', { jid: user.jid, uid: user.uid, polite })
    this.#scope = scope
    this.#options = options
    this.#peer = new RtcPeer(scope, polite, options.signal)
    const { pc } = this.#peer
    this.#outgoing = this.#listenTo(pc.createDataChannel('RTCDataChannel', { ordered: true, protocol: 'UDP' }))
    pc.addEventListener('datachannel', ({ channel }) => (this.#outgoing = this.#listenTo(channel)), {
      signal: scope.signal,
    })
  }

  get isOpen(): boolean {
    return this.#outgoing.readyState === 'open'
  }

  /** Returns whether the channel accepted the message. */
  send(text: string): boolean {
    try {
      this.#outgoing.send(text)
      return true
    } catch (error) {
      if (++this.#sendErrors % loggedSendErrorInterval === 0) {
        logger.error('Failed to send message over data channel', { jid: this.#options.user.jid, error })
      }
      return false
    }
  }

  handleRemoteDescription({ type, sdp }: PeerMessage<'DATA_CHANNEL_DESCRIPTION_EVENT'>): void {
    this.#peer.handleDescription({ type, sdp })
  }

  handleRemoteCandidate({ candidate }: PeerMessage<'DATA_CHANNEL_CANDIDATE_EVENT'>): void {
    this.#peer.handleCandidate(candidate).catch((error: unknown) => {
      memberLogger.error('Failed to add remote ICE candidate', { jid: this.#options.user.jid, error })
    })
  }

  #listenTo(channel: RTCDataChannel): RTCDataChannel {
    const { signal } = this.#scope
    const { jid } = this.#options.user
    const onOpen = () => {
      logger.info('Data channel is open and ready', { jid })
      this.#options.onOpen()
    }
    const onClose = () => {
      logger.info('Data channel was closed', { jid })
      this.#scope.end()
    }
    // Chromium also reports an error when the member simply closes its side, so this is no more than a warning.
    const onError = ({ error }: RTCErrorEvent) => {
      logger.warn(`P2P channel error: ${error.message}`, { jid, readyState: channel.readyState })
      this.#scope.end()
    }
    channel.addEventListener('open', onOpen, { signal })
    channel.addEventListener('message', ({ data }) => this.#options.onMessage(String(data)), { signal })
    channel.addEventListener('close', onClose, { signal })
    channel.addEventListener('error', onError, { signal })
    this.#scope.add(() => channel.close())
    return channel
  }
}

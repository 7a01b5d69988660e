import type { JitsiFacade } from '@orvelle/lib-ipc/contracts/jitsi-facade.ts'
import type { PingResult, SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import type { Scope } from '@orvelle/lib-base/scope.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { type FeatureHandlers, PeerChannel } from './peer-channel.ts'
import type { Peer } from './peer.ts'

const logger = rootLogger.namespace('peers')
const oversizedPingLength = 512_000

type Conferences = Pick<JitsiFacade, 'send' | 'hasDesktopTrack'>

interface Member extends Peer {
  readonly channel: Pick<PeerChannel, 'receive' | 'pings'>
  /** Whether the member publishes a desktop video. It is false for a moment at each switch to or from the bridge. */
  hasDesktopTrack: boolean
}

/** The remote members of the running session, in the order in which they joined. */
export class Peers {
  readonly #conferences: Conferences
  readonly #peers = new Map<string, Member>()
  /** The members who couldn't be added, by endpoint id, and whether a message of theirs has come. */
  readonly #missing = new Map<string, { isHeard: boolean }>()

  constructor(conferences: Conferences) {
    this.#conferences = conferences
  }

  get all(): Member[] {
    return [...this.#peers.values()]
  }

  /** A remote member has the same endpoint id in both conferences. */
  get(jid: string): Member | undefined {
    return this.#peers.get(jid)
  }

  /** `compose` creates what the features keep for the member, and returns their message handlers. */
  add(
    { scope: sessionScope, localUser }: { scope: Scope; localUser: SessionUser },
    user: SessionUser,
    compose: (peer: Peer) => FeatureHandlers,
  ): void {
    const { uid, jid } = user
    const scope = sessionScope.child()
    this.#missing.delete(jid)
    try {
      const channel = new PeerChannel({ scope, user, localUser }, this.#conferences)
      channel.addHandlers(compose(channel.peer))
      this.#peers.set(jid, { ...channel.peer, channel, hasDesktopTrack: false })
      // Added last, so the member is off the list by the time its parts end.
      scope.add(() => this.#peers.delete(jid))
    } catch (error) {
      logger.report('Failed to add a Orvelle for participant', error, { jid })
      scope.end()
      this.#missing.set(jid, { isHeard: false })
      sessionScope.add(() => this.#missing.delete(jid))
      return
    }
    logger.info('User joined the call', { uid, jid, remoteUserCount: this.#peers.size })
    // The track may have arrived before the member did.
    this.#conferences.hasDesktopTrack(jid).then(
      (hasTrack) => this.setVideoTrackStatus(jid, hasTrack),
      (error: unknown) => logger.warn(`Failed to ask for a desktop track: ${error}`, { jid }),
    )
  }

  /** Logs a dropped message if its sender couldn't be added. Nobody misses one from a sender who isn't a member. */
  logUndelivered(jid: string, messageType: string): void {
    const sender = this.#missing.get(jid)
    if (!sender) return
    if (!sender.isHeard) logger.error('No RWC found for remote user', { jid })
    sender.isHeard = true
    logger.warn('Cannot route data channel message, no orvelle', { messageType })
  }

  remove(jid: string): void {
    this.#missing.delete(jid)
    this.#peers.get(jid)?.scope.end(new Error('The member has left'))
    logger.info('User left the call', { participantId: jid, remoteUserCount: this.#peers.size })
  }

  setVideoTrackStatus(jid: string, hasTrack: boolean): void {
    const peer = this.#peers.get(jid)
    if (peer) peer.hasDesktopTrack = hasTrack
  }

  async sendPings(): Promise<PingResult[]> {
    const results: PingResult[] = []
    for (const { channel } of this.#peers.values()) results.push(await channel.pings.send())
    logger.info('Sent ping message to all connected participants')
    return results
  }

  /** For the inspector: sends a message that is larger than a data channel takes. */
  tryCrashDataChannel(): void {
    const [peer] = this.#peers.values()
    if (!peer) return logger.warn('Cannot crash data channel, no one connected yet.')
    logger.warn('TRYING TO CRASH DATA CHANNEL, SENDING LARGE MESSAGE', { key: peer.user.jid })
    const randomLetter = () => String.fromCharCode(64 + Math.floor(Math.random() * 27))
    void peer.channel.pings.send(Array.from({ length: oversizedPingLength }, randomLetter).join(''))
  }
}

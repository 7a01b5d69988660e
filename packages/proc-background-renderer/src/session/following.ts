import type { SessionUser } from '@orvelle/lib-ipc/contracts/types/session.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { FeatureFlagsService } from '@orvelle/lib-ipc/preferences/feature-flags-service.ts'
import type { Peer } from '../peers/peer.ts'
import type { Peers } from '../peers/peers.ts'
import type { SessionEvents } from './session-events.ts'
import type { Sessions } from './sessions.ts'

const logger = rootLogger.namespace('session-api')

/** The member whose windows the local user follows, if any. */
export class Following {
  readonly #sessions: Pick<Sessions, 'current'>
  readonly #peers: Pick<Peers, 'users'>
  readonly #events: SessionEvents

  constructor(sessions: Pick<Sessions, 'current'>, peers: Pick<Peers, 'users'>, events: SessionEvents) {
    this.#sessions = sessions
    this.#peers = peers
    this.#events = events
  }

  getFollowingDeviceId(): string | null {
    return this.#sessions.current?.followingDeviceId ?? null
  }

  getFollowingUser(): SessionUser | null {
    return this.#peers.users.find((user) => this.isFollowing(user)) ?? null
  }

  isFollowing({ deviceId }: SessionUser): boolean {
    return deviceId === this.getFollowingDeviceId()
  }

  setFollowing({ deviceId }: SessionUser): void {
    this.#follow(deviceId)
  }

  clearFollowing(): void {
    this.#follow(null)
  }

  /** A member asks to be followed; the user agrees by clicking the notification. */
  requestToFollow({ user, scope }: Pick<Peer, 'user' | 'scope'>): void {
    logger.info('Received a request to follow user', { jid: user.jid })
    if (!FeatureFlagsService.instance().getFeatureFlag('follow_mode')) {
      return logger.info('Follow mode is disabled, ignoring request')
    }
    if (this.isFollowing(user)) return logger.info('Already following user')
    // With the tag, a member's repeated request replaces their earlier one.
    const options = { body: `${user.name ?? 'A member'} requested you to follow them`, tag: user.jid }
    const notification = new Notification('Follow Request', options)
    const close = scope.add(() => notification.close())
    notification.addEventListener('click', () => {
      this.setFollowing(user)
      close()
    })
  }

  #follow(deviceId: string | null): void {
    const session = this.#sessions.current
    if (!session) return
    session.followingDeviceId = deviceId
    this.#events.emit('following-changed', deviceId)
  }
}

import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { UserPresenceRecord } from '@orvelle/lib-ipc/contracts/types/collaborators.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { ListenerRegistry } from '@orvelle/lib-ipc/rpc/listener-registry.ts'
import { onSnapshot, type Unsubscribe } from 'firebase/firestore'
import { documentAt } from '../stored.ts'

const logger = rootLogger.namespace('firebase')

/** The cloud's view of the user's collaborators and calls. */
export class PresenceView {
  readonly #subscribers = new ListenerRegistry<UserPresenceRecord>()
  #subscription?: { stop: Unsubscribe; made: Parameters<PresenceView['subscribe']> }

  subscribe(channel: string, webContentsId: number | null, user: UserProfile): void {
    this.#subscription?.stop()
    this.#subscribers.on(channel, webContentsId)
    const stop = onSnapshot(
      documentAt<UserPresenceRecord>('user-presence', user.uid),
      (found) => {
        const view = found.data()
        if (view) this.#subscribers.emit(view)
      },
      (error) => logger.report('Lost the presence of collaborators', error),
    )
    this.#subscription = { stop, made: [channel, webContentsId, user] }
  }

  resubscribe(): void {
    if (this.#subscription) this.subscribe(...this.#subscription.made)
    else logger.warn('Cannot resubscribeToUserPresence, no presence subscription exists')
  }

  unsubscribe(channel: string, webContentsId: number | null): void {
    this.#subscribers.off(channel, webContentsId)
    this.#subscription?.stop()
    this.#subscription = undefined
  }
}

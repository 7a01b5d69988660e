import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { ListenerRegistry } from '@orvelle/lib-ipc/rpc/listener-registry.ts'
import { onSnapshot, type Unsubscribe } from 'firebase/firestore'
import { applyDocChanges } from './apply-doc-changes.ts'
import type { Invites } from './invites.ts'
import { roomsOf } from './room-records.ts'

const logger = rootLogger.namespace('firebase')

/** Watches the user's rooms and invites while the list has subscribers. */
export class RoomList {
  readonly #invites: Invites
  readonly #subscribers = new ListenerRegistry<OrvelleRecord[]>()
  #lastOrvelles?: OrvelleRecord[]
  #stopListening?: Unsubscribe

  constructor(invites: Invites) {
    this.#invites = invites
  }

  subscribe(channel: string, webContentsId: number | null, user: UserProfile): void {
    logger.info('Subscribing to orvelle list', { webContentsId, channel })
    this.#subscribers.on(channel, webContentsId)
    if (!this.#stopListening) this.#stopListening = this.#listen(user)
    else if (this.#lastOrvelles) this.#subscribers.emit(this.#lastOrvelles)
  }

  unsubscribe(channel: string, webContentsId: number | null): void {
    this.#subscribers.off(channel, webContentsId)
    if (!this.#subscribers.hasListeners()) this.#stop()
  }

  #listen(user: UserProfile): Unsubscribe {
    const fail = (error: unknown) => {
      logger.report('Lost the orvelle list', error)
      this.#stop() // the next subscription restarts it
    }
    const stopRooms = onSnapshot(
      roomsOf(user),
      (found) => {
        this.#lastOrvelles = applyDocChanges(this.#lastOrvelles ?? [], found.docChanges(), (room) => room.data())
        this.#subscribers.emit(this.#lastOrvelles)
      },
      fail,
    )
    const stopInvites = this.#invites.follow(user, fail)
    return () => {
      stopRooms()
      stopInvites()
    }
  }

  #stop(): void {
    this.#stopListening?.()
    this.#stopListening = this.#lastOrvelles = undefined
  }
}

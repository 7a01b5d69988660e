import type { OrvelleCollection as Contract } from '@orvelle/lib-ipc/contracts/orvelle-collection.ts'
import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { pageChannel } from '@orvelle/lib-ipc/process/page-channel.ts'
import { getProcessIdentity } from '@orvelle/lib-ipc/process/process-identity.ts'
import { ListenerRegistry } from '@orvelle/lib-ipc/rpc/listener-registry.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import type { FirebaseService } from '../firebase-service.ts'
import { OrvelleCollectionModel, type RoomEntry } from './orvelle-collection-model.ts'

const logger = rootLogger.namespace('orvelles')
const cloudChannel = 'firebase-orvelles-for-orvelle-collection'

/** Keeps the sorted list in sync with the cloud and sends it to the listeners. */
export class OrvelleCollection extends OrvelleCollectionModel implements Hosted<Contract> {
  readonly #firebase: Pick<FirebaseService, 'subscribeToOrvelles' | 'unsubscribeFromOrvelles'>
  readonly #listeners = new ListenerRegistry<RoomEntry[]>()
  #isSubscribed = false

  constructor(firebase: Pick<FirebaseService, 'subscribeToOrvelles' | 'unsubscribeFromOrvelles'>) {
    super()
    this.#firebase = firebase
    this.on('change', () => this.#listeners.emit(this.orvelles()))
  }

  registerIpcListener(channel: string, webContentsId: number | null): void {
    this.#listeners.on(channel, webContentsId)
  }

  unregisterIpcListener(channel: string, webContentsId: number | null): void {
    this.#listeners.off(channel, webContentsId)
  }

  subscribeToFirebase(user: UserProfile): void {
    if (this.#isSubscribed) this.unsubscribeFromFirebase()
    logger.info('Subscribing to firebase for set of orvelles', { uid: user.uid })
    pageChannel()?.on(cloudChannel, this.#receive)
    this.#firebase.subscribeToOrvelles(cloudChannel, ownId(), user)
    this.#isSubscribed = true
  }

  unsubscribeFromFirebase(): void {
    logger.info('Unsubscribing from firebase')
    pageChannel()?.off(cloudChannel, this.#receive)
    this.#firebase.unsubscribeFromOrvelles(cloudChannel, ownId())
    this.#isSubscribed = false
  }

  readonly #receive = (_event: unknown, orvelles: OrvelleRecord[]): void => {
    logger.info('Got new orvelles', { numOrvelles: orvelles.length })
    this.updateOrvelles(orvelles)
  }
}

const ownId = () => getProcessIdentity().webContentsId!

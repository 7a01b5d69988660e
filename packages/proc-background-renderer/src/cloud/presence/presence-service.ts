import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/user-profile.ts'
import { SerialTaskQueue } from '@orvelle/lib-ipc/helpers/serial-task-queue.ts'
import type { DevicePresence } from './device-presence.ts'

/** Switches this device's presence on and off, one switch after the other. */
export class PresenceService {
  readonly #switches = new SerialTaskQueue()
  readonly #onConnected: () => void
  #device?: DevicePresence

  /** `onConnected` runs whenever the connection to the cloud stands again. */
  constructor(onConnected: () => void) {
    this.#onConnected = onConnected
  }

  get isOnline(): boolean {
    return this.#device?.isOnline ?? false
  }

  enable({ uid }: UserProfile, deviceId: string): Promise<void> {
    return this.#switches.add(async () => {
      await this.#end()
      const { DevicePresence } = await import('./device-presence.ts')
      this.#device = await DevicePresence.start(uid, deviceId, this.#onConnected)
    })
  }

  disable(): Promise<void> {
    return this.#switches.add(() => this.#end())
  }

  async changeStatus(status: string): Promise<void> {
    await (status === 'online' ? this.#device?.goOnline() : this.#device?.goOffline())
  }

  async #end(): Promise<void> {
    await this.#device?.end()
    this.#device = undefined
  }
}

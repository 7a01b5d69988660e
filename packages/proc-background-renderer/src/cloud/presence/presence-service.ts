import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { DevicePresence } from './device-presence.ts'

/** Enables and disables this device's presence; the last call wins. */
export class PresenceService {
  readonly #onConnected: () => void
  #device?: DevicePresence
  #switches = 0
  /** Resolves when the previous presence has ended; the next one waits for it. */
  #ended = Promise.resolve()

  /** `onConnected` is called whenever the connection to the cloud is established. */
  constructor(onConnected: () => void) {
    this.#onConnected = onConnected
  }

  get isShownOnline(): boolean {
    return this.#device?.isShownOnline ?? false
  }

  async enable({ uid }: UserProfile, deviceId: string): Promise<void> {
    const ended = this.disable()
    const number = this.#switches
    await ended
    const { DevicePresence, recordDevice } = await import('./device-presence.ts')
    await recordDevice(uid, deviceId)
    if (number === this.#switches) this.#device = new DevicePresence(uid, deviceId, this.#onConnected)
  }

  async disable(): Promise<void> {
    this.#switches++
    if (this.#device) this.#ended = this.#device.end()
    this.#device = undefined
    await this.#ended
  }

  async changeStatus(status: string): Promise<void> {
    await (status === 'online' ? this.#device?.goOnline() : this.#device?.goOffline())
  }
}

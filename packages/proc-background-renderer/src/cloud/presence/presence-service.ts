import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { DevicePresence } from './device-presence.ts'

/** Switches this device's presence on and off; the last switch counts. */
export class PresenceService {
  readonly #onConnected: () => void
  #device?: DevicePresence
  #switches = 0
  /** The last device is offline; the next one waits for it. */
  #ended = Promise.resolve()

  /** `onConnected` runs whenever the connection to the cloud stands again. */
  constructor(onConnected: () => void) {
    this.#onConnected = onConnected
  }

  get isOnline(): boolean {
    return this.#device?.isOnline ?? false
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

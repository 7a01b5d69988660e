import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { expect, test, vi } from 'vitest'
import { PresenceService } from './presence-service.ts'

const { steps, connection } = vi.hoisted(() => ({
  steps: [] as string[],
  connection: Promise.withResolvers<void>(),
}))

vi.mock('./device-presence.ts', () => ({
  recordDevice: async (uid: string) => {
    steps.push(`${uid} asks`)
    if (uid === 'ann') await connection.promise
  },
  DevicePresence: class {
    readonly isShownOnline = true
    readonly #uid: string
    constructor(uid: string) {
      this.#uid = uid
      steps.push(`${uid} on`)
    }
    async end() {
      await Promise.resolve()
      steps.push(`${this.#uid} off`)
    }
  },
}))

test('the last call wins, even while an earlier one still waits for the connection', async () => {
  const presence = new PresenceService(() => undefined)
  const enable = (uid: string) => presence.enable({ uid } as UserProfile, 'laptop')
  const first = enable('ann')
  await expect.poll(() => steps).toEqual(['ann asks'])
  await enable('bob')
  connection.resolve()
  await first
  await enable('eve')
  expect(steps).toEqual(['ann asks', 'bob asks', 'bob on', 'bob off', 'eve asks', 'eve on'])
})

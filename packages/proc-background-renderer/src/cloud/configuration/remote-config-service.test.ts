import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { RemoteConfigService } from './remote-config-service.ts'

vi.mock('../firebase-app.ts', () => ({
  auth: { currentUser: { uid: 'ann', getIdToken: async () => 'token' } },
  functionsOrigin: 'http://127.0.0.1:5001',
  firebaseProjectId: 'orvelle',
}))

const answer = vi.fn<(url: string) => Promise<Response>>()
beforeEach(() => {
  answer.mockReset()
  vi.stubGlobal('fetch', answer)
  vi.useFakeTimers()
})

const [user, room] = [{ uid: 'ann' } as UserProfile, { id: 'r1' } as OrvelleRecord]

/** Requests the room's video server configuration and skips all delays. */
async function ask(service = new RemoteConfigService()): Promise<unknown> {
  const config = service.getVideoServerConfig(user, room, 'stable').catch(String)
  await vi.runAllTimersAsync()
  return config
}

test('an overridden video server is sent with the request and used in the result', async () => {
  const service = new RemoteConfigService()
  service.setOverrides({ videoServerUrl: 'https://own.example' })
  answer.mockImplementation(async () => Response.json({ url: 'https://cloud.example', colorId: 1 }))
  expect(await ask(service)).toEqual({ url: 'https://own.example', colorId: 1 })
  const { search } = new URL(answer.mock.calls[0]![0])
  expect(search).toContain('?orvelle-id=r1&room-name=r1&channel=stable&server-url=https%3A%2F%2Fown.example&')
})

test.each([
  [404, 1, 'JoinError: No such room'],
  [503, 3, 'Error: Retries exhausted for promise CloudFunctions.getVideoServerConfig'],
])('a request that fails with status %d is sent %d times', async (status, times, error) => {
  answer.mockImplementation(async () => Response.json({ error: 'Error: no such room' }, { status }))
  expect(await ask()).toBe(error)
  expect(answer).toHaveBeenCalledTimes(times)
})

test('the login method defaults to a password when the request fails', async () => {
  answer.mockRejectedValue(new TypeError('offline'))
  expect(await new RemoteConfigService().getLoginMethodForEmail('a@b.c')).toEqual({ type: 'password' })
})

import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { beforeEach, expect, test, vi } from 'vitest'
import { AnalyticsService } from './analytics-service.ts'

const client = vi.hoisted(() => ({
  init: vi.fn(),
  track: vi.fn(),
  identify: vi.fn(),
  register: vi.fn(),
  set_group: vi.fn(),
  people: { set: vi.fn() },
}))
vi.mock('mixpanel-browser', () => ({ default: client }))
vi.mock('@orvelle/lib-ipc/helpers/os-info.ts', () => ({ getOSNameAndVersion: () => 'Windows 10' }))
vi.stubGlobal('devicePixelRatio', 2)
beforeEach(() => void vi.clearAllMocks())

test('events are sent in order with their properties, and only with a token', async () => {
  new AnalyticsService('').track('unsent')
  const analytics = new AnalyticsService('token')
  analytics.uiAction('settings/handleAppURL', { url: 'link' })
  analytics.sharingAction({ type: 'sharing-copy' })
  analytics.sharingAction({ type: 'sharing-shared-selected-via-dialog', n: 3 })
  await expect
    .poll(() => client.track.mock.calls)
    .toEqual([
      ['settings/handleAppURL', { url: 'link', 'Screen DPR': 2 }],
      ['sharing-copy', undefined],
      ['sharing-shared-selected-via-dialog', { n: 3 }],
    ])
  expect(client.init).toHaveBeenCalledOnce()
})

test.each([
  ['ann@a.example@b', 'ann@a.example@b', 'a.example'],
  [null, 'uid', ''],
])('the address %j is identified as %j in the domain %j', async (email, identity, domain) => {
  new AnalyticsService('token').identify({ uid: 'uid', name: 'Ann', email } as UserProfile)
  await expect.poll(() => client.identify.mock.calls).toEqual([[identity]])
  expect(client.set_group).toHaveBeenCalledWith('domain', domain, expect.any(Function))
})

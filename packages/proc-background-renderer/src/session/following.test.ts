// @vitest-environment jsdom
import { Scope } from '@orvelle/lib-base/scope.ts'
import { FeatureFlagsService } from '@orvelle/lib-ipc/preferences/feature-flags-service.ts'
import { expect, test, vi } from 'vitest'
import { participant } from '../testing/people.ts'
import { Following } from './following.ts'
import { remoteUserOf } from './session-users.ts'
import type { Session } from './session.ts'

const shown = new Map<string, EventTarget>()

class FakeNotification extends EventTarget {
  readonly close: () => void

  constructor(_title: string, { tag }: { tag: string }) {
    super()
    shown.set(tag, this)
    this.close = () => shown.delete(tag)
  }
}
vi.stubGlobal('Notification', FakeNotification)

const peerOf = (id: string) => ({ user: remoteUserOf({ ...participant(id), deviceId: id }), scope: new Scope() })

test('a follow request needs follow mode, is granted by a click, and goes when its sender leaves', () => {
  const following = new Following({ current: {} as Session }, { users: [] }, { emit: vi.fn() })
  const [bob, carl] = [peerOf('bob'), peerOf('carl')]
  following.requestToFollow(bob)
  expect(shown.size).toBe(0)

  FeatureFlagsService.instance().setFeatureFlag({ flag: 'follow_mode', value: true })
  for (const peer of [bob, bob, carl]) following.requestToFollow(peer)
  expect([...shown.keys()]).toEqual(['bob', 'carl'])
  shown.get('bob')!.dispatchEvent(new Event('click'))
  expect(following.getFollowingDeviceId()).toBe('bob')

  following.requestToFollow(bob)
  carl.scope.end()
  expect(shown.size).toBe(0)
})

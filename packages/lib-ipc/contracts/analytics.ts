import { type Api, call, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { UserProfile } from './types/accounts.ts'
import type { SharingAction } from './types/sharing.ts'

export const analytics = service('analytics', {
  /** Links the user's id and e-mail address. */
  alias: call<(profile: UserProfile) => Promise<void>>(),
  identify: call<(profile: UserProfile) => Promise<void>>(),
  signOut: call<() => Promise<void>>(),
  uiAction: call<(name: string, properties?: Record<string, unknown>) => Promise<void>>(),
  sharingAction: call<(action: SharingAction) => Promise<void>>(),
  viewActivated: call<(view: string) => Promise<void>>(),
  /** The next event of that name carries the time since this call. */
  timeEvent: call<(name: string) => Promise<void>>(),
  track: call<(name: string, properties?: Record<string, unknown>) => Promise<void>>(),
})
export type Analytics = Api<typeof analytics>

export const analyticsClient = windowHosted(analytics, 'main', { timeoutMs: 10_000 })

import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { SharingAction } from './types/sharing.ts'
import type { UserProfile } from './types/accounts.ts'

export interface Analytics {
  /** Links the user's id and e-mail address. */
  alias(profile: UserProfile): Promise<void>
  identify(profile: UserProfile): Promise<void>
  signOut(): Promise<void>
  uiAction(name: string, properties?: Record<string, unknown>): Promise<void>
  sharingAction(action: SharingAction): Promise<void>
  viewActivated(view: string): Promise<void>
  /** The next event of that name carries the time since this call. */
  timeEvent(name: string): Promise<void>
  track(name: string, properties?: Record<string, unknown>): Promise<void>
}

export const analytics = defineService<Analytics>('analytics', {
  alias: 'function',
  identify: 'function',
  signOut: 'function',
  uiAction: 'function',
  sharingAction: 'function',
  viewActivated: 'function',
  timeEvent: 'function',
  track: 'function',
})

export const analyticsClient = windowHosted(analytics, 'main', { timeoutMs: 10_000 })

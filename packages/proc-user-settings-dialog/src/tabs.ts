import type { UserSettingsTab } from '@orvelle/lib-ipc/contracts/types/preferences.ts'
import { platform } from '@orvelle/lib-ipc/process/platform.ts'

/** In the order of the menu. */
export const tabNames: Record<UserSettingsTab, string> = {
  general: 'General',
  audio: 'Audio',
  camera: 'Camera',
  display: 'Display',
  'windows-mouse': 'Mouse',
  profile: 'Account',
  integrations: 'Integrations',
  shortcuts: 'Shortcuts',
  support: 'Support',
}

export function offeredTabs(isInSession: boolean): UserSettingsTab[] {
  const isOffered: Partial<Record<UserSettingsTab, boolean>> = {
    'windows-mouse': platform.isWindows(),
    profile: !isInSession,
    integrations: !isInSession,
  }
  return (Object.keys(tabNames) as UserSettingsTab[]).filter((tab) => isOffered[tab] ?? true)
}

import { createPinia, setActivePinia } from 'pinia'
import { vi } from 'vitest'
import { useAccount } from '../stores/account.ts'
import { usePermissions } from '../stores/permissions.ts'
import { usePreferences } from '../stores/preferences.ts'
import { ann } from './records.ts'

/** New stores and mocks, with Ann signed in and past her first run. */
export function signInAnn(): void {
  vi.resetAllMocks()
  setActivePinia(createPinia())
  useAccount().$patch({ userProfile: ann, isEmailVerified: true, startupInProgress: false })
  usePreferences().localAppSettings.hasCompletedAvCheck = true
  const permissions = usePermissions()
  vi.spyOn(permissions, 'updatePermissions').mockResolvedValue()
  vi.spyOn(permissions, 'gotoPermissionsViewIfNecessary').mockReturnValue(false)
}

import { FIREBASE_DEV } from '../process/build-environment.ts'
import type { InstallationSettings } from './installation-settings.ts'

/** Where this build sends its logs. Returns nothing unless the settings name both a token and an address. */
export function logIntakeOf(settings: InstallationSettings) {
  const clientToken = FIREBASE_DEV ? settings.devLogIntakeToken : settings.logIntakeToken
  const site = FIREBASE_DEV ? settings.devLogIntakeSite : settings.logIntakeSite
  const proxy = settings.logIntakeProxy
  return clientToken && (site || proxy) ? { clientToken, site, proxy } : undefined
}

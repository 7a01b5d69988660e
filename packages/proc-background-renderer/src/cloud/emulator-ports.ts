import { TEST_RUNNER } from '@orvelle/lib-ipc/helpers/build-environment.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'

/** The ports on this machine at which the project's services are; nothing when the real project serves them. */
export function emulatorPorts(
  settings: InstallationSettings,
  isTestRunner = TEST_RUNNER,
): InstallationSettings['firebaseEmulatorPorts'] | undefined {
  const { cloudPort: port, useFirebaseEmulators, firebaseEmulatorPorts } = settings
  if (port) return { auth: port, firestore: port, database: port, functions: port, storage: port }
  return useFirebaseEmulators || isTestRunner ? firebaseEmulatorPorts : undefined
}

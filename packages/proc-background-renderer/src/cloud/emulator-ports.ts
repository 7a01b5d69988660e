import { TEST_RUNNER } from '@orvelle/lib-ipc/process/build-environment.ts'
import type { InstallationSettings } from '@orvelle/lib-ipc/settings/installation-settings.ts'

/** Returns the local ports of the project's services, or undefined when the real project is used. */
export function emulatorPorts(
  settings: InstallationSettings,
  isTestRunner = TEST_RUNNER,
): InstallationSettings['firebaseEmulatorPorts'] | undefined {
  const { cloudPort: port, useFirebaseEmulators, firebaseEmulatorPorts } = settings
  if (port) return { auth: port, firestore: port, database: port, functions: port, storage: port }
  return useFirebaseEmulators || isTestRunner ? firebaseEmulatorPorts : undefined
}

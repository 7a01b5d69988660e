import { type Api, call, service } from '../rpc/service-descriptor.ts'
import type { AppUpdate } from './types/machine.ts'

export const appUpdater = service('app-updater', {
  checkIfUpdateAvailable: call<() => Promise<AppUpdate | null>>(),
  downloadUpdateIfAvailable: call<() => Promise<AppUpdate | null>>(),
  /** Reports its progress on the channel `eventName` to the calling window. */
  downloadReportingProgress:
    call<(target: { eventName: string; webcontentsId: number } | null) => Promise<AppUpdate | null>>(),
  /** Resolves to whether the application restarts. The user can refuse to lose what runs in a terminal. */
  installUpdate: call<() => Promise<boolean>>(),
  /** Whether this version is too old to run, and whether it may be updated. */
  needsUpdate: call<() => Promise<{ needsUpdate: boolean; updateAllowed: boolean }>>(),
  /** The release notes of a version, as Markdown. */
  fetchWhatsNew: call<(version: string) => Promise<{ version: string; md: string } | null>>(),
  managedUpdateUrl: call<() => Promise<string | undefined>>(),

  // Served, but not called by any other process.
  /** Returns the result of the last check. */
  getUpdateAvailable: call<() => Promise<AppUpdate | null>>(),
  cancelDownload: call<() => Promise<void>>(),
})
export type AppUpdater = Api<typeof appUpdater>

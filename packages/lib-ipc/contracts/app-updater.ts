import { defineService } from '../rpc/service-descriptor.ts'
import type { AppUpdate } from './types/machine.ts'

export interface AppUpdater {
  cancelDownload(): Promise<void>
  /** Returns the result of the last check. */
  getUpdateAvailable(): Promise<AppUpdate | null>
  checkIfUpdateAvailable(): Promise<AppUpdate | null>
  downloadUpdateIfAvailable(): Promise<AppUpdate | null>
  /** Reports its progress on the channel `eventName` to the calling window. */
  downloadReportingProgress(target: { eventName: string; webcontentsId: number } | null): Promise<AppUpdate | null>
  installUpdate(): Promise<void>
  /** Whether this version is too old to run, and whether it may be updated. */
  needsUpdate(): Promise<{ needsUpdate: boolean; updateAllowed: boolean }>
  /** The release notes of a version, as Markdown. */
  fetchWhatsNew(version: string): Promise<{ version: string; md: string } | null>
  managedUpdateUrl(): Promise<string | undefined>
}

export const appUpdater = defineService<AppUpdater>('app-updater', {
  cancelDownload: 'function',
  getUpdateAvailable: 'function',
  checkIfUpdateAvailable: 'function',
  downloadUpdateIfAvailable: 'function',
  downloadReportingProgress: 'function',
  installUpdate: 'function',
  needsUpdate: 'function',
  fetchWhatsNew: 'function',
  managedUpdateUrl: 'function',
})

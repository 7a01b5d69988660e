import type { OsInfo } from '../contracts/types/machine.ts'
import { pageChannel } from '../process/page-channel.ts'
import type { MainChannel } from '../process/shell-ipc.ts'
import type { InstallationSettings } from './installation-settings.ts'

/** Facts about this installation that every process needs and only the main process can determine. */
export interface Installation {
  settings: InstallationSettings
  osInfo: OsInfo
  /** The process id under which the system lists this application's own windows. */
  mainProcessId: number
}

const channel = 'orvelle.installation'

let known: Installation | undefined

/**
 * The main process calls this once, early, to serve the facts to itself and all pages. Each page gets the latest ones.
 */
export function provideInstallation(ipcMain: Pick<MainChannel, 'on'>, facts: Installation): void {
  known = facts
  ipcMain.on(channel, (event) => {
    event.returnValue = { ...facts }
  })
}

/** In a page, the first call blocks on a synchronous request to the main process. */
export function installation(): Installation {
  known ??= pageChannel()?.sendSync(channel) as Installation | undefined
  if (!known) throw new Error('The main process has not said where it runs (provideInstallation)')
  return known
}

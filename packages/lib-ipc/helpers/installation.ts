import type { OsInfo } from '../contracts/types/machine.ts'
import type { MainChannel } from '../rpc/main-process.ts'
import { pageChannel } from '../rpc/page-channel.ts'
import type { InstallationSettings } from '../settings/installation-settings.ts'

/** What every process needs to know of this installation and only the main process can find out. */
export interface Installation {
  settings: InstallationSettings
  osInfo: OsInfo
  /** The process id under which the system lists this application's own windows. */
  mainProcessId: number
}

const channel = 'orvelle.installation'

let known: Installation | undefined

/** Tells this process and every page; a getter is read when a page asks. The main process does it once, early. */
export function provideInstallation(ipcMain: Pick<MainChannel, 'on'>, facts: Installation): void {
  known = facts
  ipcMain.on(channel, (event) => {
    event.returnValue = { ...facts }
  })
}

/** A page asks the main process at the first call and waits for the answer. */
export function installation(): Installation {
  known ??= pageChannel()?.sendSync(channel) as Installation | undefined
  if (!known) throw new Error('The main process has not said where it runs (provideInstallation)')
  return known
}

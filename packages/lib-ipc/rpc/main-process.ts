import type { IpcMain, WebContents } from 'electron'

/** What the library needs of the desktop shell in the main process. */
export interface MainProcess {
  ipcMain: IpcMain
  webContents: { fromId(id: number): WebContents | undefined }
}

let shell: MainProcess | undefined

export function setMainProcess(connected: MainProcess): void {
  shell = connected
}

export function mainProcess(): MainProcess {
  if (!shell) throw new Error('Neither a page nor a connected main process (see connectMainProcess)')
  return shell
}

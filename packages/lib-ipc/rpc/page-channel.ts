import type { IpcRenderer } from 'electron'

declare global {
  var ipcRenderer: IpcRenderer | undefined
}

/** A page's channel to the main process; the shell puts it there before any script runs. Absent in the main process. */
export const pageChannel = () => globalThis.ipcRenderer

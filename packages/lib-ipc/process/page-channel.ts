import type { IpcRenderer } from 'electron'

declare global {
  var ipcRenderer: IpcRenderer | undefined
}

/** Returns the page's `ipcRenderer`, which the shell installs before any script runs; undefined in the main process. */
export const pageChannel = () => globalThis.ipcRenderer

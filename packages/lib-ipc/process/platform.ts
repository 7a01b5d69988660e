import { OPERATING_SYSTEM } from './build-environment.ts'

/** The system this build is made for, which need not be the one it runs on. */
export const platform = {
  isWindows: () => OPERATING_SYSTEM === 'win32',
  isMacOS: () => OPERATING_SYSTEM === 'darwin',
}

/** True in a window's page. The main process can have a `window` too, but never an `ipcRenderer`. */
export const isRendererProcess = 'ipcRenderer' in globalThis

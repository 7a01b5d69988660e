import { type Api, call, events, service } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { WindowMode } from './types/surfaces.ts'

type WindowModeEvents = {
  'mode-change': [canonicalId: string, mode: WindowMode]
  'supported-modes-change': [deviceId: string, modes: WindowMode[]]
}

/** The modes of the windows that others share. Each sharer, identified by its device id, says which modes it allows. */
export const windowMode = service('window-mode', {
  ...events<WindowModeEvents>(),
  getMode: call<(deviceId: string, canonicalId: string) => Promise<WindowMode>>(),
  /** Rejects if the sharer doesn't allow the mode. */
  setMode: call<(deviceId: string, canonicalId: string, mode: WindowMode) => Promise<void>>(),
  getSupportedModes: call<(deviceId: string) => Promise<WindowMode[]>>(),
  reset: call<() => Promise<void>>(),

  // Served, but not called by any other process.
  getDefaultMode: call<() => Promise<WindowMode>>(),
  setDefaultMode: call<(mode: WindowMode) => Promise<void>>(),
  setSupportedModes: call<(deviceId: string, modes: WindowMode[]) => Promise<void>>(),
})
export type WindowModeService = Api<typeof windowMode>

export const windowModeClient = windowHosted(windowMode, 'main', {
  missingWindow: "Can't create window mode IPC client. Missing WebContents ID.",
})

import type { Emits } from '@orvelle/lib-base/emitter.ts'
import { defineService, eventFunctions } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'
import type { WindowMode } from './types/surfaces.ts'

type WindowModeEvents = {
  'mode-change': [canonicalId: string, mode: WindowMode]
  'supported-modes-change': [deviceId: string, modes: WindowMode[]]
}

/** The modes of the windows that others share. Each sharer, identified by its device id, says which modes it allows. */
export interface WindowModeService extends Emits<WindowModeEvents> {
  getDefaultMode(): Promise<WindowMode>
  setDefaultMode(mode: WindowMode): Promise<void>
  getMode(deviceId: string, canonicalId: string): Promise<WindowMode>
  /** Rejects if the sharer doesn't allow the mode. */
  setMode(deviceId: string, canonicalId: string, mode: WindowMode): Promise<void>
  getSupportedModes(deviceId: string): Promise<WindowMode[]>
  setSupportedModes(deviceId: string, modes: WindowMode[]): Promise<void>
  reset(): Promise<void>
}

export const windowMode = defineService<WindowModeService>('window-mode', {
  getDefaultMode: 'function',
  setDefaultMode: 'function',
  getMode: 'function',
  setMode: 'function',
  getSupportedModes: 'function',
  setSupportedModes: 'function',
  reset: 'function',
  ...eventFunctions,
})

export const windowModeClient = windowHosted(windowMode, 'main', {
  missingWindow: "Can't create window mode IPC client. Missing WebContents ID.",
})

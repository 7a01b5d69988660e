import type { WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import { windowModeClient } from '@orvelle/lib-ipc/contracts/window-mode.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { ref } from 'vue'
import { useScope } from '../use-scope.ts'

const logger = rootLogger.namespace('window-mode')

/** Follows the mode of another member's surface, and the modes that the member allows. */
export function useWindowMode(deviceId: string, canonicalId: string, firstMode: WindowMode, firstModes: WindowMode[]) {
  const scope = useScope()
  const modes = windowModeClient()
  const mode = ref(firstMode)
  const supportedModes = ref(firstModes)

  scope.on(modes, 'mode-change', (changedId, newMode) => {
    if (changedId === canonicalId) mode.value = newMode
  })
  scope.on(modes, 'supported-modes-change', (changedId, newModes) => {
    if (changedId === deviceId) supportedModes.value = newModes
  })

  /** For a page that wasn't told the modes when it started. */
  async function readMode(): Promise<void> {
    supportedModes.value = await modes.getSupportedModes(deviceId)
    mode.value = await modes.getMode(deviceId, canonicalId)
  }

  async function chooseMode(newMode: WindowMode): Promise<void> {
    try {
      await modes.setMode(deviceId, canonicalId, newMode)
    } catch (error) {
      // The sharer has withdrawn the mode just now.
      logger.warn('The window mode was refused', { error: String(error) })
    }
  }

  return { mode, supportedModes, readMode, chooseMode }
}

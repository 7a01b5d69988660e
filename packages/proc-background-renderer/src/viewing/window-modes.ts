import { DelegatingEventEmitter, type EventsOf } from '@orvelle/lib-base/emitter.ts'
import { WindowMode } from '@orvelle/lib-ipc/contracts/types/surfaces.ts'
import type { WindowModeService } from '@orvelle/lib-ipc/contracts/window-mode.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'

const logger = rootLogger.namespace('window-mode')
const allModes = Object.values(WindowMode)

interface Sharer {
  supportedModes: WindowMode[]
  /** By canonical id. A mode outlives its pair window, so a surface that is shared again gets it back. */
  windows: Map<string, WindowMode>
}

/** The mode of every remote surface, and the modes that each sharer allows. */
export class WindowModes
  extends DelegatingEventEmitter<EventsOf<WindowModeService>>
  implements Hosted<WindowModeService>
{
  readonly #sharers = new Map<string, Sharer>()
  #defaultMode: WindowMode = WindowMode.VIEW

  getDefaultMode(): WindowMode {
    return this.#defaultMode
  }

  setDefaultMode(mode: WindowMode): void {
    this.#defaultMode = mode
  }

  /** The first reading fixes the mode: it doesn't follow later changes of the default. */
  getMode(deviceId: string, canonicalId: string): WindowMode {
    const sharer = this.#sharer(deviceId)
    const mode = sharer.windows.get(canonicalId) ?? this.#fallbackMode(sharer)
    sharer.windows.set(canonicalId, mode)
    return mode
  }

  setMode(deviceId: string, canonicalId: string, mode: WindowMode): void {
    const { windows, supportedModes } = this.#sharer(deviceId)
    if (windows.get(canonicalId) === mode) return
    if (!supportedModes.includes(mode)) {
      throw new Error(`Failed to set window mode to "${mode}". Remote does not allow it.`)
    }
    windows.set(canonicalId, mode)
    this.emit('mode-change', canonicalId, mode)
    logger.info('Window mode changed', { mode, canonicalId })
  }

  getSupportedModes(deviceId: string): WindowMode[] {
    return this.#sharers.get(deviceId)?.supportedModes ?? allModes
  }

  setSupportedModes(deviceId: string, modes: WindowMode[]): void {
    const sharer = this.#sharer(deviceId)
    sharer.supportedModes = modes
    for (const [canonicalId, mode] of sharer.windows) {
      if (!modes.includes(mode)) this.setMode(deviceId, canonicalId, this.#fallbackMode(sharer))
    }
    this.emit('supported-modes-change', deviceId, modes)
  }

  reset(): void {
    this.#sharers.clear()
  }

  #fallbackMode({ supportedModes }: Sharer): WindowMode {
    return supportedModes.includes(this.#defaultMode) ? this.#defaultMode : (supportedModes[0] ?? WindowMode.VIEW)
  }

  #sharer(deviceId: string): Sharer {
    const sharer = this.#sharers.get(deviceId) ?? { supportedModes: allModes, windows: new Map() }
    this.#sharers.set(deviceId, sharer)
    return sharer
  }
}

import type { InspectorInfos } from '@orvelle/lib-ipc/contracts/inspector-infos.ts'
import type { ScreenService } from '@orvelle/lib-ipc/contracts/screen-service.ts'
import type { WindowCreationService } from '@orvelle/lib-ipc/contracts/window-creation-service.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { LocalStorageKey } from '@orvelle/lib-ipc/preferences/local-storage-key.ts'
import type { LocalShares } from '../sharing/local-shares.ts'
import { formatDisplayRow, formatLocalWindowRow, formatRemoteWindowRow, type InspectedSurface } from './table-rows.ts'

const logger = rootLogger.namespace('inspector')
const windowSize = { width: 800, height: 600 }

interface InspectorDeps {
  shares: Pick<LocalShares, 'read' | 'allLocalWindows'>
  peers: { readonly all: { user: { jid: string }; parts?: { surfaces: { remoteWindows: InspectedSurface[] } } }[] }
  screens: Pick<ScreenService, 'getAllDisplays' | 'getPrimaryDisplay'>
  windows: Pick<WindowCreationService, 'createWindow'>
}

/** Opens inspector windows, and gives them this process's displays and windows as table rows. */
export class InspectorInfosService implements InspectorInfos {
  readonly #deps: InspectorDeps

  constructor(deps: InspectorDeps) {
    this.#deps = deps
  }

  async localDesktopData() {
    return (await this.#deps.screens.getAllDisplays()).map(formatDisplayRow)
  }

  async localWindowTitles() {
    const { shares } = this.#deps
    const { sharedWindows } = await shares.read()
    return shares.allLocalWindows.map((window) => ({
      sharing: sharedWindows.some(({ id }) => id === window.id),
      title: formatLocalWindowRow(window),
    }))
  }

  async remoteWindowData() {
    return Object.fromEntries(
      this.#deps.peers.all.map(({ user: { jid }, parts }) => [
        jid,
        { windows: (parts?.surfaces.remoteWindows ?? []).map((surface) => formatRemoteWindowRow(jid, surface)) },
      ]),
    )
  }

  async openInspector(): Promise<void> {
    const { screens, windows } = this.#deps
    const { scaleFactor: zoom, bounds: display } = await screens.getPrimaryDisplay()
    const size = { width: Math.round(windowSize.width * zoom), height: Math.round(windowSize.height * zoom) }
    await windows.createWindow('inspector', { bounds: { ...display, ...size }, zoom })
  }

  /** Opens the inspector if one was open when the application last ended. */
  reopenIfLeftOpen(): void {
    if (!localStorage.getItem(LocalStorageKey.INSPECTOR_OPEN)) return
    this.openInspector().catch((error: unknown) => {
      logger.report('Failed to reopen the inspector', error)
    })
  }
}

import path from 'node:path'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { Menu, Tray } from '@orvelle/shell/electron.ts'
import { showApplication } from '../show-application.ts'
import type { MenuFacts } from './menu-facts.ts'
import type { MenuState } from './menu-state.ts'
import { trayMenu, trayMenuKey } from './tray-menu.ts'

const logger = rootLogger.namespace('menu-bar')

/** Puts the application's icon into the desktop's tray. Where there is none, the icon waits for one. */
export function installTray(state: MenuState): void {
  const tray = new Tray(path.join(import.meta.dirname, 'win-inactive.png'))
  tray.on('click', () => void showApplication(logger))
  let shown: string | undefined
  const update = (facts: MenuFacts) => {
    const key = trayMenuKey(facts)
    if (key === shown) return
    shown = key
    tray.setContextMenu(Menu.buildFromTemplate(trayMenu(facts)))
  }
  update(state.facts)
  state.on('changed', update)
  if (tray.isWaiting()) logger.info('The desktop has no tray for icons')
}

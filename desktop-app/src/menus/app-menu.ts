import type { MenuServiceIpc } from '@orvelle/lib-ipc/contracts/menu-service-ipc.ts'
import type { Hosted } from '@orvelle/lib-ipc/rpc/register-proxy.ts'
import { Menu } from '@orvelle/shell/electron.ts'
import { applicationMenu, type ApplicationMenuView } from './application-menu.ts'
import type { MenuState } from './menu-state.ts'

/** Keeps the application menu, and with it the accelerators, in sync with what the pages show. */
export class AppMenu implements Hosted<MenuServiceIpc> {
  readonly #state: MenuState
  #view: ApplicationMenuView = { showsSession: false, hasShortcuts: true }

  constructor(state: MenuState) {
    this.#state = state
    state.on('changed', () => this.#show({}))
    this.#show({})
  }

  readonly showLobbyTopMenu = () => this.#show({ showsSession: false })
  readonly showInSessionTopMenu = () => this.#show({ showsSession: true })
  readonly enableShortcuts = () => this.#show({ hasShortcuts: true })
  readonly disableShortcuts = () => this.#show({ hasShortcuts: false })

  #show(change: Partial<ApplicationMenuView>): void {
    this.#view = { ...this.#view, ...change }
    Menu.setApplicationMenu(Menu.buildFromTemplate(applicationMenu(this.#state.facts, this.#view)))
  }
}

import type { KeyboardEvent, MenuItemConstructorOptions } from 'electron'
import { app } from '../app/app.ts'
import { BrowserWindow } from '../windows/browser-window.ts'
import { acceleratorLabel } from './accelerator.ts'
import { Menu } from './menu.ts'
import { isEditCommand, menuRoles, type MenuRole } from './menu-roles.ts'
import type { MenuLine } from './sheet-content.ts'

type Adopted = 'id' | 'label' | 'accelerator' | 'registerAccelerator' | 'enabled' | 'visible' | 'checked'

export interface MenuItemOptions extends Pick<MenuItemConstructorOptions, Adopted> {
  type?: MenuLine['type']
  role?: MenuRole
  submenu?: MenuItemOptions[] | Menu
  click?: (item: MenuItem, window: BrowserWindow | undefined, event: KeyboardEvent) => unknown
}

let lastCommandId = 0

export class MenuItem {
  readonly commandId = ++lastCommandId
  readonly id: string
  readonly type: MenuLine['type']
  readonly role: MenuRole | undefined
  readonly submenu: Menu | undefined
  readonly accelerator: string | null
  readonly registerAccelerator: boolean
  label: string
  enabled: boolean
  visible: boolean
  checked: boolean
  readonly #click: MenuItemOptions['click']
  /** Set by the menu that holds the item. */
  menu: Menu | undefined

  constructor(options: MenuItemOptions) {
    const { submenu, ...given } = { ...(options.role && menuRoles[options.role]), ...options }
    this.submenu = Array.isArray(submenu) ? Menu.buildFromTemplate(submenu) : submenu
    this.type = given.type ?? (submenu ? 'submenu' : 'normal')
    this.role = given.role
    this.id = given.id ?? ''
    this.label = given.label ?? ''
    this.accelerator = given.accelerator ?? null
    this.registerAccelerator = given.registerAccelerator ?? true
    this.enabled = given.enabled ?? true
    this.visible = given.visible ?? true
    this.checked = given.checked ?? false
    this.#click = given.click
    if (this.accelerator) acceleratorLabel(this.accelerator) // a wrong one shows at once, not at the first key press
  }

  /** Does what a click on the item does. */
  click(event: KeyboardEvent = {}, window = BrowserWindow.getFocusedWindow() ?? undefined): void {
    if (!this.enabled) return
    if (this.type === 'checkbox') this.checked = !this.checked
    if (this.type === 'radio') {
      for (const item of this.menu?.radioGroupOf(this) ?? []) item.checked = item === this
    }
    if (this.role === 'quit') app.quit()
    else if (this.role === 'about') app.showAboutPanel()
    else if (this.role && isEditCommand(this.role)) window?.webContents[this.role]()
    else this.#click?.(this, window, event)
  }
}

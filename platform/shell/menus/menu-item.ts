import type { BaseWindow, MenuItemConstructorOptions, MenuItem as ElectronItem } from 'electron'
import { app } from '../app/app.ts'
import { showAboutPanel } from '../sheets/about-panel.ts'
import type { MenuLine } from '../sheets/sheet-content.ts'
import { focusedWindow } from '../windows/focus.ts'
import { acceleratorLabel } from './accelerator.ts'
import { isEditCommand, menuRoles } from './menu-roles.ts'
import type { Menu } from './menu.ts'

let lastCommandId = 0

export class MenuItem {
  readonly commandId = ++lastCommandId
  readonly type: MenuLine['type']
  readonly role: MenuItemConstructorOptions['role']
  readonly submenu: Menu | undefined
  readonly accelerator: string | null
  readonly registerAccelerator: boolean
  label: string
  enabled: boolean
  visible: boolean
  checked: boolean
  readonly #click: MenuItemConstructorOptions['click']
  readonly #menu: Menu

  constructor(
    options: MenuItemConstructorOptions,
    menu: Menu,
    buildSubmenu: (template: MenuItemConstructorOptions[]) => Menu,
  ) {
    this.#menu = menu
    const { role } = options
    if (role && !menuRoles[role]) throw new Error(`The menus of this shell have no role "${role}"`)
    const { submenu, ...given } = { ...(role && menuRoles[role]), ...options }
    this.submenu = Array.isArray(submenu) ? buildSubmenu(submenu) : (submenu as Menu | undefined)
    this.type = (given.type as MenuLine['type'] | undefined) ?? (submenu ? 'submenu' : 'normal')
    this.role = role
    this.label = given.label ?? ''
    this.accelerator = given.accelerator ?? null
    this.registerAccelerator = given.registerAccelerator ?? true
    this.enabled = given.enabled ?? true
    this.visible = given.visible ?? true
    this.checked = given.checked ?? false
    this.#click = given.click
    if (this.accelerator) acceleratorLabel(this.accelerator) // Throws now if it is invalid, not at the first key press.
  }

  /** Activates the item. */
  click(window = focusedWindow()): void {
    if (!this.enabled) return
    if (this.type === 'checkbox') this.checked = !this.checked
    if (this.type === 'radio') {
      for (const item of this.#menu.radioGroupOf(this)) item.checked = item === this
    }
    if (this.role === 'quit') app.quit()
    else if (this.role === 'about') showAboutPanel()
    else if (this.role && isEditCommand(this.role)) window?.webContents[this.role]()
    else this.#click?.(this as unknown as ElectronItem, window as unknown as BaseWindow, {})
  }
}

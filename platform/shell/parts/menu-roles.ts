import type { MenuItemOptions } from './menu-item.ts'

const editCommands = ['undo', 'redo', 'cut', 'copy', 'paste', 'delete', 'selectAll'] as const

export type EditCommand = (typeof editCommands)[number]
export type MenuRole = EditCommand | 'about' | 'quit' | 'fileMenu' | 'editMenu'

export const isEditCommand = (role: MenuRole): role is EditCommand => editCommands.some((each) => each === role)

/** What an item with a role is as long as its options don't say otherwise. */
export const menuRoles: Record<MenuRole, MenuItemOptions> = {
  about: { label: 'About' },
  quit: { label: 'Quit' },
  // Pages know these keys themselves, so the menu only shows them.
  undo: { label: 'Undo', accelerator: 'CommandOrControl+Z', registerAccelerator: false },
  redo: { label: 'Redo', accelerator: 'CommandOrControl+Y', registerAccelerator: false },
  cut: { label: 'Cut', accelerator: 'CommandOrControl+X', registerAccelerator: false },
  copy: { label: 'Copy', accelerator: 'CommandOrControl+C', registerAccelerator: false },
  paste: { label: 'Paste', accelerator: 'CommandOrControl+V', registerAccelerator: false },
  delete: { label: 'Delete' },
  selectAll: { label: 'Select All', accelerator: 'CommandOrControl+A', registerAccelerator: false },
  fileMenu: { label: 'File', submenu: [{ role: 'quit' }] },
  editMenu: {
    label: 'Edit',
    submenu: [
      { role: 'undo' },
      { role: 'redo' },
      { type: 'separator' },
      { role: 'cut' },
      { role: 'copy' },
      { role: 'paste' },
      { role: 'delete' },
      { type: 'separator' },
      { role: 'selectAll' },
    ],
  },
}

import type { MenuItemConstructorOptions } from 'electron'
import type { EditCommand } from '../windows/all-windows.ts'

type Role = NonNullable<MenuItemConstructorOptions['role']>

const editCommands: readonly EditCommand[] = ['undo', 'redo', 'cut', 'copy', 'paste', 'delete', 'selectAll']

export const isEditCommand = (role: Role): role is EditCommand => editCommands.some((each) => each === role)

/** The default options of items with a role. */
export const menuRoles: Partial<Record<Role, MenuItemConstructorOptions>> = {
  about: { label: 'About' },
  quit: { label: 'Quit' },
  // Pages handle these keys themselves, so the menu only displays them.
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

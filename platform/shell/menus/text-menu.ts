import type { MenuItemConstructorOptions } from 'electron'
import type { WebContents } from '../contents/web-contents.ts'
import type { TextMenuOffer } from '../page/offer-text-menu.ts'
import { clipboard } from '../system/clipboard.ts'
import { menuRoles } from './menu-roles.ts'
import { Menu } from './menu.ts'

const separator: MenuItemConstructorOptions = { type: 'separator' }

/** Opens the menu of a field, of selected text or of a link. */
export async function openTextMenu(contents: WebContents, { commands, link, ...point }: TextMenuOffer): Promise<void> {
  const lineOf = (command: TextMenuOffer['commands'][number]): MenuItemConstructorOptions => ({
    label: menuRoles[command]!.label, // Without the shortcut, which differs in terminals.
    visible: commands.includes(command),
    click: () => contents[command](),
  })
  const copyLink = () => clipboard.writeText(link!)
  const menu = Menu.buildFromTemplate([
    { label: 'Copy link address', visible: !!link, click: copyLink },
    separator,
    ...(['undo', 'redo'] as const).map(lineOf),
    separator,
    ...(['cut', 'copy', 'paste'] as const).map(lineOf),
    separator,
    lineOf('selectAll'),
  ])
  await menu.openAt(point)
}

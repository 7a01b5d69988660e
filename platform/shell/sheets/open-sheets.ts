import type { SheetContent } from './sheet-content.ts'

/** The menus and boxes that wait for the user's answer. */
export const openSheets = new Set<SheetContent>()

/** Whether a menu or a box is open. It needs the keyboard focus, but is no `AppWindow`. */
export const isAskingUser = (): boolean => openSheets.size > 0

/** A menu closes as soon as it loses the focus. */
export const isMenuOpen = (): boolean => [...openSheets].some(({ kind }) => kind === 'menu')

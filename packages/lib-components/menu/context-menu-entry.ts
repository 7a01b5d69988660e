import type { IconName } from '../icons/drawings.ts'

/** One row of a context menu. */
export interface ContextMenuEntry {
  id?: string
  /** Without a name the row shows its icon alone. */
  name?: string
  /** What screen readers call a row without a name. */
  label?: string
  icon?: IconName
  /** Calls the method `exec` of the menu's target with `args` as its one argument. */
  onClick?: { exec: string; args?: unknown }
  disabled?: boolean
  /** Marks a destructive action. */
  warn?: boolean
  separator?: boolean
  classes?: string
}

import type { FileFilter, Point, Rectangle } from 'electron'

/** One line of a menu as its page draws it. */
export interface MenuLine {
  /** Tells the main process which item was chosen. */
  commandId: number
  type: 'normal' | 'separator' | 'checkbox' | 'radio' | 'submenu'
  label: string
  shortcut: string
  isEnabled: boolean
  isChecked: boolean
  lines: MenuLine[]
}

export interface MenuContent {
  kind: 'menu'
  lines: MenuLine[]
  /** Where the menu opens. */
  point: Point
  /** The area that the menu must stay inside. */
  area: Rectangle
}

export interface MessageBoxContent {
  kind: 'message-box'
  type: 'none' | 'info' | 'error' | 'question' | 'warning'
  title: string
  message: string
  detail: string
  buttons: string[]
  defaultId: number
  checkbox: { label: string; isChecked: boolean } | null
}

export interface FileChooserContent {
  kind: 'file-chooser'
  title: string
  buttonLabel: string
  folder: string
  home: string
  places: { name: string; path: string }[]
  filters: FileFilter[]
  choosesFolders: boolean
  isMultiple: boolean
  showsHidden: boolean
}

/** What one of the shell's own windows can show. */
export type SheetContent = MenuContent | MessageBoxContent | FileChooserContent

/** The type of the user's answer, by kind of content. */
export interface SheetAnswers {
  /** The chosen item's command id. */
  menu: number
  'message-box': { button: number | null; isChecked: boolean }
  'file-chooser': string[]
}

export interface FolderEntry {
  name: string
  isFolder: boolean
  size: number
  modified: number
}

/** Where the session window's view menu is open. */
export interface ContextMenu {
  location: { left: number; top: number }
  width: number
}

import type { ContextMenu } from '@orvelle/lib-ipc/contracts/types/session.ts'

/** In a window no wider than this, the menu shows its icons alone. */
export const labelledMenuWidth = 100

/** The menu hangs under the View button and ends where that ends. */
export function placeViewMenu(button: { right: number; bottom: number }, windowWidth: number): ContextMenu {
  if (windowWidth <= labelledMenuWidth) return { location: { left: 16, top: button.bottom }, width: 36 }
  const left = Math.max(button.right - labelledMenuWidth, 0)
  return { location: { left, top: button.bottom }, width: labelledMenuWidth }
}

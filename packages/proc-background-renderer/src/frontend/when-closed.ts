import { windows } from '../clients.ts'

/** Resolves when the window has closed, or at once if it is closed already. */
export async function whenClosed(windowId: number): Promise<void> {
  await windows.onClosed(windowId).catch(() => {}) // Rejects only if the window no longer exists.
}

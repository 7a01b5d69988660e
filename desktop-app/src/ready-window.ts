import { app } from '@orvelle/shell/electron.ts'
import type { WindowHandle } from './windows/window-handle.ts'

let isQuitting = false
app.once('before-quit', () => (isQuitting = true))

/**
 * Settles when a hidden process says that it takes commands, and fails when its window goes before. A window that goes
 * because the application quits is no failure; then nothing follows.
 */
export async function untilReady(handle: WindowHandle): Promise<void> {
  const closed = handle.whenClosed().then(() => {
    if (isQuitting) return new Promise<never>(() => {})
    throw new Error(`The window ${handle.name} closed before it was ready`)
  })
  await Promise.race([handle.whenReady(), closed])
}

/** A process that ended in a way that nobody asked for. */
export async function untilCrashed(handle: WindowHandle): Promise<void> {
  const { reason } = await handle.whenClosed()
  if (reason === 'clean-exit' || isQuitting) await new Promise<never>(() => {})
}

import type { XDisplay } from '../x11/x-display.ts'
import { clipboard } from './clipboard.ts'
import { connectPowerSaveBlocker } from './power-save-blocker.ts'
import { connectTray } from './tray.ts'

/** Gives the parts that live on the desktop their connection to it. */
export async function startParts(x: XDisplay): Promise<void> {
  await Promise.all([clipboard.connect(x), connectTray(x), connectPowerSaveBlocker(x)])
}

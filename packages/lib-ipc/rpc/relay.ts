import { rootLogger } from '../logging/logger.ts'
import type { MainProcess } from './main-process.ts'
import { namesAnotherSender, relayChannel } from './wire.ts'

const warningIntervalMs = 1500

/** Forwards what one window sends to another. */
export function installRelay({ ipcMain, webContents }: MainProcess, logger = rootLogger.namespace('ipc-relay')): void {
  let lastWarning = -Infinity
  ipcMain.on(relayChannel, ({ sender }, ...message) => {
    const [webContentsId, channel, ...args] = message as [number, string, ...unknown[]]
    if (namesAnotherSender(args[0], sender.id)) return
    const page = webContents.fromId(webContentsId)
    if (page) {
      if (!page.isDestroyed() && !page.isCrashed()) page.send(channel, ...args)
    } else if (performance.now() - lastWarning >= warningIntervalMs) {
      lastWarning = performance.now()
      logger.warn('Failed to find target window for IPC relay', { webContentsId })
    }
  })
}

import { ownTransport } from './own-transport.ts'

/** Sends a message from this window to another one, through the main process. */
export function sendViaRelay(webContentsId: number, channel: string, ...args: unknown[]): void {
  ownTransport().send(webContentsId, channel, ...args)
}

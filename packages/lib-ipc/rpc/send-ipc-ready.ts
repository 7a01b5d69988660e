import { ownTransport } from './own-transport.ts'

let isSent = false

/** Tells the main process, once per page, that this window is ready to receive commands. */
export function sendIpcReady(): void {
  if (isSent) return
  isSent = true
  ownTransport().send(undefined, 'orvelle.ipc-ready')
}

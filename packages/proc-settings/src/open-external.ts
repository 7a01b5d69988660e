import { desktopShellService } from '@orvelle/lib-ipc/contracts/desktop-shell-service.ts'
import { createProxy } from '@orvelle/lib-ipc/rpc/create-proxy.ts'
import { inBackground } from './clients.ts'

const shell = createProxy(desktopShellService)

/** Opens the address with the system's program for it; the main process checks its scheme. */
export function openExternal(address: string, failure = 'Failed to open a link'): void {
  inBackground(shell.openExternal(address), failure)
}

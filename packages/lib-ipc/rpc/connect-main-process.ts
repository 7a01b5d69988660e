import { type ShellIpc, setShellIpc } from '../process/shell-ipc.ts'
import { installRelay } from './relay.ts'
import { getWebContentsRegistry } from './web-contents-registry.ts'

/**
 * Sets up IPC in the main process. Afterwards windows can find and reach each other, and services can be registered.
 */
export function connectMainProcess(shell: ShellIpc): void {
  setShellIpc(shell)
  getWebContentsRegistry()
  installRelay(shell)
}

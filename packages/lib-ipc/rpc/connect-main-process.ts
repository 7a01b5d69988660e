import { type MainProcess, setMainProcess } from '../process/main-process.ts'
import { installRelay } from './relay.ts'
import { getWebContentsRegistry } from './web-contents-registry.ts'

/**
 * Sets up IPC in the main process. Afterwards windows can find and reach each other, and services can be registered.
 */
export function connectMainProcess(shell: MainProcess): void {
  setMainProcess(shell)
  getWebContentsRegistry()
  installRelay(shell)
}

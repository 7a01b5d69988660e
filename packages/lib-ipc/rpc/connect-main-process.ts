import { type MainProcess, setMainProcess } from './main-process.ts'
import { installRelay } from './relay.ts'
import { getWebContentsRegistry } from './web-contents-registry.ts'

/** Opens the main process's side: from then on windows find and reach each other, and services can be registered. */
export function connectMainProcess(shell: MainProcess): void {
  setMainProcess(shell)
  getWebContentsRegistry()
  installRelay(shell)
}

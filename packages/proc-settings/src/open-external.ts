import { logger, shell } from './clients.ts'

/** Opens the address with the system's program for it; the main process checks its scheme. */
export function openExternal(address: string, failure = 'Failed to open a link'): void {
  logger.errorIfFails(failure, shell.openExternal(address))
}

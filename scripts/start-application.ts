import { quietConsole } from '@orvelle/lib-ipc/logging/log-writer.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { servePages } from '@orvelle/shell/messages/pages.ts'
import { startLocalServices } from './local-services.ts'

/** Starts the application with its local services. With --verbose it prints the main process's whole log. */
export async function startApplication(pages: Parameters<typeof servePages>[0]): Promise<void> {
  servePages(pages)
  console.log(`The logs are in ${logsFolder()}`)
  if (!process.argv.includes('--verbose')) quietConsole()
  await import('../desktop-app/src/main.ts')
  try {
    startLocalServices(installation().settings)
  } catch (error) {
    // The settings are invalid; the application is about to tell the user.
    console.error('The local services have not been started', error)
  }
}

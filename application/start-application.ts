import { quietConsole } from '@orvelle/lib-ipc/logging/log-writer.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import { servePages } from '@orvelle/shell/messages/pages.ts'
import { startLocalServices } from './start-local-services.ts'

/** Starts the application with its local services. With --verbose it prints the main process's whole log. */
export async function startApplication(pages: Parameters<typeof servePages>[0]): Promise<void> {
  servePages(pages)
  console.log(`The logs are in ${logsFolder()}`)
  if (!process.argv.includes('--verbose')) quietConsole()
  const { runMainProcess } = await import('../desktop-app/src/main.ts')
  runMainProcess(startLocalServices)
}

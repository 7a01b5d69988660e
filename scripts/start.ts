// Starts the application with its local services. With --verbose it prints the main process's whole log.
import { quietConsole } from '@orvelle/lib-ipc/logging/log-writer.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import { installation } from '@orvelle/lib-ipc/settings/installation.ts'
import { servePages } from '@orvelle/shell/messages/pages.ts'
import { buildPages, pagesFolder } from './build-pages.ts'
import { startLocalServices } from './local-services.ts'
import { useDisplay } from './use-display.ts'

await useDisplay()
await buildPages()
servePages(pagesFolder)
console.log(`The logs are in ${logsFolder()}`)
if (!process.argv.includes('--verbose')) quietConsole()
await import('../desktop-app/src/main.ts')
try {
  startLocalServices(installation().settings)
} catch (error) {
  // The settings are invalid; the application is about to tell the user.
  console.error('The local services have not been started', error)
}

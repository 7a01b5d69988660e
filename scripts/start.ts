// Starts the application with its local services.
import { installation } from '@orvelle/lib-ipc/helpers/installation.ts'
import { servePages } from '@orvelle/shell/pages.ts'
import { buildPages, pagesFolder } from './build-pages.ts'
import { startLocalServices } from './local-services.ts'
import { useDisplay } from './use-display.ts'

await useDisplay()
await buildPages()
servePages(pagesFolder)
await import('../desktop-app/src/main.ts')
startLocalServices(installation().settings)

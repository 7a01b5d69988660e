// Builds the pages and starts the application.
import { buildPages, pagesFolder } from './build-pages.ts'
import { startApplication } from './start-application.ts'
import { useDisplay } from './use-display.ts'

await useDisplay()
await buildPages()
await startApplication(pagesFolder)

// Builds the pages and starts the application.
import { startApplication } from '../application/start-application.ts'
import { buildPages, pagesFolder } from './build-pages.ts'
import { useDisplay } from './use-display.ts'

await useDisplay()
await buildPages()
await startApplication(pagesFolder)

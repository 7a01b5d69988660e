// Starts the application with hot reloading of the pages.
import path from 'node:path'
import { createServer } from 'vite'
import { startApplication } from '../application/start-application.ts'
import { buildConferenceLibrary } from './build-conference-library.ts'
import { useDisplay } from './use-display.ts'

await useDisplay()
await buildConferenceLibrary()
const { middlewares } = await createServer({
  configFile: path.join(import.meta.dirname, '../vite.config.ts'),
  appType: 'mpa',
  // Hot reloading uses its own port, because the pages' server belongs to the shell.
  server: { middlewareMode: true, hmr: { protocol: 'ws', host: '127.0.0.1', port: 21079 } },
})
await startApplication(middlewares)

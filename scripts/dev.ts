// Starts the application with hot reloading of the pages.
import path from 'node:path'
import { servePages } from '@orvelle/shell/messages/pages.ts'
import { createServer } from 'vite'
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
servePages(middlewares)
await import('../desktop-app/src/main.ts')

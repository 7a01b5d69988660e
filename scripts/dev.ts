// Starts the application with pages that follow every change of their sources.
import path from 'node:path'
import { servePages } from '@orvelle/shell/pages.ts'
import { createServer } from 'vite'
import { buildConferenceLibrary } from './build-conference-library.ts'
import { useDisplay } from './use-display.ts'

await useDisplay()
await buildConferenceLibrary()
const { middlewares } = await createServer({
  configFile: path.join(import.meta.dirname, '../vite.config.ts'),
  appType: 'mpa',
  // Reload notices travel over a port of their own, since the pages' server is the shell's.
  server: { middlewareMode: true, hmr: { protocol: 'ws', host: '127.0.0.1', port: 21079 } },
})
servePages(middlewares)
await import('../desktop-app/src/main.ts')

// Starts an installed version.
import { enableCompileCache } from 'node:module'
import path from 'node:path'

const root = path.resolve(import.meta.dirname, '..')
// Type stripping and compiling take most of a start's time, so their results are kept, those of the services too.
process.env.NODE_COMPILE_CACHE = path.join(root, 'cache')
enableCompileCache()
const { startApplication } = await import('../scripts/start-application.ts')
await startApplication(path.join(root, 'pages'))

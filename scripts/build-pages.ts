import path from 'node:path'
import { buildConferenceLibrary } from './build-conference-library.ts'
import { buildIfStale } from './build-if-stale.ts'

const root = path.resolve(import.meta.dirname, '..')
export const pagesFolder = path.join(root, 'build/pages')

/** Builds the pages of all windows, and the client library that the main process loads too, unless they are fresh. */
export async function buildPages(): Promise<void> {
  await buildConferenceLibrary()
  await buildIfStale(pagesFolder, ['packages/**', 'vite.config.ts'], async (outDir) => {
    console.log('Building the pages …')
    const { build } = await import('vite')
    await build({
      configFile: path.join(root, 'vite.config.ts'),
      logLevel: 'warn',
      build: { outDir, emptyOutDir: false },
    })
  })
}

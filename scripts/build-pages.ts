import { mkdir, mkdtemp, rename, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { buildConferenceLibrary } from './build-conference-library.ts'
import { isBuilt } from './is-built.ts'

const root = path.resolve(import.meta.dirname, '..')
export const pagesFolder = path.join(root, 'build/pages')

/** Builds the pages of all windows and the client library, unless they are up to date. */
export async function buildPages(): Promise<void> {
  await buildConferenceLibrary()
  const areFresh = () => isBuilt(pagesFolder, ['packages/**', 'vite.config.ts'])
  if (areFresh()) return
  console.log('Building the pages …')
  const begin = new Date() // A source that changes from now on must count as newer than the build.
  const { build } = await import('vite')
  // Build into a temporary folder, so that other instances keep the previous pages until the new ones are complete.
  await mkdir(path.dirname(pagesFolder), { recursive: true })
  const outDir = await mkdtemp(`${pagesFolder}-`)
  try {
    await build({
      configFile: path.join(root, 'vite.config.ts'),
      logLevel: 'warn',
      build: { outDir, emptyOutDir: false },
    })
    await utimes(outDir, begin, begin)
    if (areFresh()) return // A concurrent start finished first, and its windows are loading the pages.
    await rm(pagesFolder, { recursive: true, force: true })
    await rename(outDir, pagesFolder)
  } finally {
    await rm(outDir, { recursive: true, force: true })
  }
}

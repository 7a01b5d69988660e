import { mkdir, mkdtemp, rename, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { buildConferenceLibrary } from './build-conference-library.ts'
import { isBuilt } from './is-built.ts'

const root = path.resolve(import.meta.dirname, '..')
export const pagesFolder = path.join(root, 'build/pages')

/** Builds the pages of all windows, and the client library that the main process loads too, unless they are fresh. */
export async function buildPages(): Promise<void> {
  await buildConferenceLibrary()
  const areFresh = () => isBuilt(pagesFolder, ['packages/**', 'vite.config.ts'])
  if (areFresh()) return
  console.log('Building the pages …')
  const begin = new Date() // What changes from here on is newer than the build.
  const { build } = await import('vite')
  // A running instance, or a start beside this one, keeps the last pages until the new ones are whole.
  await mkdir(path.dirname(pagesFolder), { recursive: true })
  const outDir = await mkdtemp(`${pagesFolder}-`)
  try {
    await build({
      configFile: path.join(root, 'vite.config.ts'),
      logLevel: 'warn',
      build: { outDir, emptyOutDir: false },
    })
    await utimes(outDir, begin, begin)
    if (areFresh()) return // A start beside this one was faster, and its windows are loading them.
    await rm(pagesFolder, { recursive: true, force: true })
    await rename(outDir, pagesFolder)
  } finally {
    await rm(outDir, { recursive: true, force: true })
  }
}

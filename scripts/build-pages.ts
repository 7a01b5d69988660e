import { globSync } from 'node:fs'
import path from 'node:path'
import { buildEnvironment } from '@orvelle/lib-ipc/process/build-environment.ts'
import { buildConferenceLibrary } from './build-conference-library.ts'
import { build, buildIfStale } from './build-if-stale.ts'

const root = path.resolve(import.meta.dirname, '..')
export const pagesFolder = path.join(root, 'build/pages')
const sources = ['packages', 'vite.config.ts', 'scripts/build-pages.ts']

/** A start waits for these pages in turn. Each is bundled alone, as one script loads faster than 70 shared chunks. */
const startPages = ['remote-control', 'background-renderer', 'settings'].map(entryOf)

/** Builds the pages of all windows, and the client library that the main process loads too, unless they are fresh. */
export async function buildPages(): Promise<void> {
  await buildConferenceLibrary()
  await buildIfStale(pagesFolder, sources, import.meta.filename)
}

/** The pages contain the build's version and date. */
export async function bundlePages(outDir: string, environment = buildEnvironment): Promise<void> {
  console.log('Building the pages …')
  const vite = await import('vite')
  const otherPages = globSync(entryOf('*')).filter((page) => !startPages.includes(page))
  for (const [index, input] of [...startPages, otherPages].entries()) {
    // The packages in the pages may only be distributed with their licences.
    const license = { fileName: `licences-${index + 1}.md` }
    await vite.build({
      configFile: path.join(root, 'vite.config.ts'),
      logLevel: 'warn',
      define: { __BUILD_ENVIRONMENT__: JSON.stringify(environment) },
      build: { outDir, emptyOutDir: false, license, rolldownOptions: { input } },
    })
  }
}

function entryOf(page: string): string {
  return path.join(root, `packages/proc-${page}/index.html`)
}

if (import.meta.main) await build(pagesFolder, sources, bundlePages)

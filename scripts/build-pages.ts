import { existsSync, globSync, statSync } from 'node:fs'
import { utimes } from 'node:fs/promises'
import path from 'node:path'

const root = path.resolve(import.meta.dirname, '..')
export const pagesFolder = path.join(root, 'build/pages')

/** Builds the pages of all windows unless they are newer than everything they are made from. */
export async function buildPages(): Promise<void> {
  if (isFresh()) return
  console.log('Building the pages …')
  const begin = new Date() // What changes from here on is newer than the build.
  const { build } = await import('vite')
  await build({ configFile: path.join(root, 'vite.config.ts'), logLevel: 'warn' })
  await utimes(pagesFolder, begin, begin)
}

function isFresh(): boolean {
  if (!existsSync(pagesFolder)) return false
  const built = statSync(pagesFolder).mtimeMs
  const sources = globSync(['packages/**', 'vite.config.ts', 'package-lock.json'], {
    cwd: root,
    exclude: (name) => name === 'node_modules' || name.endsWith('.test.ts'),
  })
  return sources.every((file) => statSync(path.join(root, file)).mtimeMs <= built)
}

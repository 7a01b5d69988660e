import { globSync, statSync } from 'node:fs'
import { mkdir, rename, rm, utimes } from 'node:fs/promises'
import path from 'node:path'
import { withCheckoutLock } from './checkout-lock.mjs'

const root = path.resolve(import.meta.dirname, '..')
const draft = path.join(root, 'build/draft')

/**
 * Builds a folder unless it is newer than its sources, which are glob patterns; tests don't count. Concurrent starts
 * wait for one build, and the folder is replaced only by a complete one.
 */
export async function buildIfStale(
  folder: string,
  sources: string[],
  build: (outDir: string) => Promise<void>,
): Promise<void> {
  if (isFresh(folder, sources)) return
  await withCheckoutLock(async () => {
    if (isFresh(folder, sources)) return
    const startedAt = new Date() // A source that changes during the build makes it stale.
    await rm(draft, { recursive: true, force: true })
    await mkdir(draft, { recursive: true })
    await build(draft)
    await utimes(draft, startedAt, startedAt)
    await rm(folder, { recursive: true, force: true })
    await rename(draft, folder)
  })
}

function isFresh(folder: string, sources: string[]): boolean {
  const builtAt = modifiedAt(folder)
  if (builtAt === undefined) return false
  return globSync([...sources, 'package-lock.json'], {
    cwd: root,
    exclude: (name) => name === 'node_modules' || name.endsWith('.test.ts'),
  }).every((file) => (modifiedAt(path.join(root, file)) ?? Infinity) <= builtAt)
}

const modifiedAt = (file: string) => statSync(file, { throwIfNoEntry: false })?.mtimeMs

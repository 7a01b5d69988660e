import { existsSync, globSync, statSync } from 'node:fs'
import path from 'node:path'

const root = path.resolve(import.meta.dirname, '..')

/** Whether the result exists and is newer than all its sources; tests don't count. */
export function isBuilt(result: string, sources: string[]): boolean {
  if (!existsSync(result)) return false
  const built = statSync(result).mtimeMs
  return globSync([...sources, 'package-lock.json'], {
    cwd: root,
    exclude: (name) => name === 'node_modules' || name.endsWith('.test.ts'),
  }).every((file) => statSync(path.join(root, file)).mtimeMs <= built)
}

import { renameSync, rmSync, symlinkSync } from 'node:fs'
import path from 'node:path'

/** The folder with all files of the running application: an installed version, or a checkout. */
const root = path.resolve(import.meta.dirname, '../../..')

/** An installed version brings its own Node and always runs with it. */
export const isPackaged = process.execPath === path.join(root, 'node')

/**
 * Returns the path by which to find the file again after this run. An update removes the folder of an old version; the
 * link "current" beside it then leads to the new one.
 */
export function lastingPath(file: string): string {
  const isOwn = isPackaged && file.startsWith(`${root}/`)
  return isOwn ? path.join(root, '../current', path.relative(root, file)) : file
}

/** Has the next start use this version again, although an update has been installed. */
export function keepThisVersion(): void {
  pointTo(path.dirname(root), path.basename(root), 'current')
}

/** Replaces a link in one step, so that a start meanwhile finds the old version or the new one. */
export function pointTo(folder: string, name: string, link: string): void {
  const draft = path.join(folder, 'next')
  rmSync(draft, { force: true })
  symlinkSync(name, draft)
  renameSync(draft, path.join(folder, link))
}

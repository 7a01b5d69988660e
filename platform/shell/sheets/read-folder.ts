import { readdir, stat } from 'node:fs/promises'
import path from 'node:path'
import type { FolderEntry } from './sheet-content.ts'

/** Lists a folder, subfolders first. Unreadable entries, such as dangling links, are left out. */
export async function readFolder(folder: string): Promise<FolderEntry[]> {
  const names = await readdir(folder)
  const entries = await Promise.all(
    names.map(async (name) => {
      const found = await stat(path.join(folder, name)).catch(() => undefined)
      return found && { name, isFolder: found.isDirectory(), size: found.size, modified: found.mtimeMs }
    }),
  )
  const { compare } = new Intl.Collator(undefined, { numeric: true })
  return entries
    .filter((entry) => entry !== undefined)
    .sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || compare(a.name, b.name))
}

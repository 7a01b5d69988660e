import { linkSync, rmSync } from 'node:fs'

/** Gives a finished file its name in one step. If another process was faster, its file stays and the draft goes. */
export function publishDraft(draft: string, file: string): void {
  try {
    linkSync(draft, file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
  } finally {
    rmSync(draft)
  }
}

import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { app } from '../electron.ts'

/** Starts the shell in this process, with fresh data. */
export async function readyShell(): Promise<void> {
  if (app.isReady()) return
  app.setPath('userData', mkdtempSync(path.join(tmpdir(), 'bench-shell-')))
  app.on('window-all-closed', () => {}) // The next benchmark opens others.
  await app.whenReady()
}

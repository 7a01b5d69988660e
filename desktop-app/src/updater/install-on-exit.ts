import { spawn } from 'node:child_process'
import { hash } from 'node:crypto'
import { openSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { withoutLinks } from '@orvelle/lib-ipc/links/link-text.ts'
import { logsFolder } from '@orvelle/lib-ipc/logging/logs-folder.ts'
import { withoutOpenFiles } from '@orvelle/shell/system/without-open-files.ts'

interface Installer {
  file: string
  /** The digest that the publisher has signed, in base64. */
  sha512: string
}

let installer: Installer | undefined
let args = ['--no-start']

/** Runs the installer once the application has exited, and leaves it at that: the user has quit. */
export function installOnExit(next: Installer): void {
  if (!installer) process.once('exit', () => runInstaller(installer!))
  installer = next
}

/** The installer starts the new version, with the arguments of this run. */
export function startAfterInstall(): void {
  args = withoutLinks(process.argv.slice(2))
}

function runInstaller({ file, sha512 }: Installer): void {
  try {
    // The file may have lain there for days, so the bytes that run are checked once more.
    if (hash('sha512', readFileSync(file), 'base64') !== sha512) throw new Error(`${file} has changed`)
    const log = openSync(path.join(logsFolder(), 'installer.log'), 'w', 0o600)
    spawn(...withoutOpenFiles(file, args), { detached: true, stdio: ['ignore', log, log] }).unref()
  } catch (error) {
    console.error('The update is not installed', error)
  }
}

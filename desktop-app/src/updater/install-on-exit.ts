import { spawn } from 'node:child_process'

let installer: string | undefined

/** Starts the installer once the application has exited. */
export function installOnExit(file: string): void {
  if (!installer) process.once('exit', () => spawn(installer!, { detached: true, stdio: 'ignore' }).unref())
  installer = file
}

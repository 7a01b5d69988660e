import { createHash } from 'node:crypto'
import { constants, existsSync, readFileSync, realpathSync, statSync } from 'node:fs'
import { access, mkdir, readlink, rm } from 'node:fs/promises'
import { homedir, hostname } from 'node:os'
import path from 'node:path'
import { EngineError } from './engine-error.ts'

const largestScriptBytes = 64 * 1024

/** The home folder as Chromium sees it: a snap has its own. */
export function homeOf(program = ''): string {
  return isSnap(program) ? path.join(homedir(), 'snap/chromium/current') : homedir()
}

/** Where Chromium keeps its data. A snap may not write below ~/.config, so it gets a folder in its own area. */
export function profileFolder(program: string, userData: string): string {
  if (!isSnap(program)) return path.join(userData, 'engine')
  const instance = createHash('sha256').update(userData).digest('hex').slice(0, 12)
  return path.join(homedir(), 'snap/chromium/common', `orvelle-${instance}`)
}

/** A snap's command is a link to the program `snap`. Ubuntu's `chromium-browser` is a script that runs that command. */
function isSnap(program: string): boolean {
  if (!existsSync(program)) return false
  if (path.basename(realpathSync(program)) === 'snap') return true
  return statSync(program).size < largestScriptBytes && readFileSync(program, 'utf8').includes('/snap/bin/chromium')
}

export async function makeWritableFolder(folder: string): Promise<void> {
  try {
    await mkdir(folder, { recursive: true })
    await access(folder, constants.W_OK)
  } catch (cause) {
    throw new EngineError(`Chromium can't keep its data, because the folder ${folder} can't be written to.`, { cause })
  }
}

/**
 * Removes the lock of a Chromium on another host, which would ask the user in a box of its own and not start. Only one
 * instance has the folder, so the lock is left over from a crash, and this machine has got another name since.
 */
export async function removeForeignLock(folder: string): Promise<void> {
  const lock = path.join(folder, 'SingletonLock')
  const owner = await readlink(lock).catch(() => undefined) // The host and the process id, such as "laptop-4242".
  if (owner && owner.replace(/-\d+$/, '') !== hostname()) await rm(lock)
}

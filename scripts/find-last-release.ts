import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { RELEASE_CHANNEL } from '@orvelle/lib-ipc/process/build-environment.ts'
import { compact } from 'es-toolkit/array/compact'
import compare from 'semver/functions/compare.js'
import { parseRelease, type Release } from '../desktop-app/src/updater/release.ts'

/**
 * Returns the release that the next one must follow. The update server has the team's last one, whatever machine has made
 * it; the folder may have a newer one that was taken back, and that some have installed.
 */
export async function findLastRelease(folder: string, updateServerUrl: string): Promise<Release | undefined> {
  const name = `${RELEASE_CHANNEL}.json`
  const file = path.join(folder, name)
  const served = updateServerUrl && (await readIfServed(`${updateServerUrl}/${name}`))
  const releases = compact([served, existsSync(file) && readFileSync(file, 'utf8')]).map(parseRelease)
  return releases.sort((one, other) => compare(one.version, other.version)).at(-1)
}

/** The first release may be made before there is a server. */
async function readIfServed(address: string): Promise<string> {
  try {
    const response = await fetch(address)
    return response.ok ? await response.text() : ''
  } catch (error) {
    const { message } = (error as Error).cause as Error
    console.warn(`The last release can't be read from ${address}: ${message}. Is this address right?`)
    return ''
  }
}

import { existsSync, readFileSync } from 'node:fs'
import path from 'node:path'
import { reasonOfFailedFetch } from '@orvelle/lib-base/fetch-failure.ts'
import { RELEASE_CHANNEL } from '@orvelle/lib-ipc/process/build-environment.ts'
import { compact } from 'es-toolkit/array/compact'
import compare from 'semver/functions/compare.js'
import { parseRelease, type Release } from '../desktop-app/src/updater/release.ts'

/**
 * Returns the release that the next one must follow. The update server has the team's last one, whatever machine has
 * made it; the folder may have a newer one that was taken back, and that some have installed.
 */
export async function findLastRelease(folder: string, updateServerUrl: string): Promise<Release | undefined> {
  const name = `${RELEASE_CHANNEL}.json`
  const file = path.join(folder, name)
  const served = await readIfServed(updateServerUrl, name)
  const releases = compact([served, existsSync(file) && readFileSync(file, 'utf8')]).map(parseRelease)
  return releases.sort((one, other) => compare(one.version, other.version)).at(-1)
}

/** Returns an empty text without an update server: the first release may be made before there is one. */
export async function readIfServed(updateServerUrl: string, name: string): Promise<string> {
  if (!updateServerUrl) return ''
  const address = `${updateServerUrl}/${name}`
  try {
    const response = await fetch(address)
    if (response.ok) return await response.text()
    if (response.status !== 404) throw new Error(`the server answers with status ${response.status}`)
  } catch (error) {
    console.warn(`${address} can't be read: ${reasonOfFailedFetch(error)}. Is this address right?`)
  }
  return ''
}

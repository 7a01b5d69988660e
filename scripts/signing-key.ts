import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { RELEASE_CHANNEL } from '@orvelle/lib-ipc/process/build-environment.ts'
import { checkSignature, parseRelease } from '../desktop-app/src/updater/release.ts'

/**
 * Reads the key that signs the releases in the folder. Installed applications accept no other, so only the first release
 * gets a new one.
 */
export function readOrMakeKey(file: string, folder: string): KeyObject {
  const feed = path.join(folder, `${RELEASE_CHANNEL}.json`)
  const hasRelease = existsSync(feed)
  if (!hasRelease && !existsSync(file)) {
    const { privateKey } = generateKeyPairSync('ed25519')
    writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600, flag: 'wx' })
    console.log(`${file} is a new key. Keep it safe: installed applications accept updates with this key only.`)
  }
  const key = createPrivateKey(readFileSync(file))
  if (key.asymmetricKeyType !== 'ed25519') throw new Error(`${file} holds no Ed25519 key`)
  try {
    if (hasRelease) checkSignature(parseRelease(readFileSync(feed, 'utf8')), publicPart(key))
  } catch (cause) {
    throw new Error(`${file} is not the key of the release in ${folder}`, { cause })
  }
  return key
}

export function publicPart(key: KeyObject): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64')
}

import { createPrivateKey, createPublicKey, generateKeyPairSync, type KeyObject } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { checkSignature, type Release } from '../desktop-app/src/updater/release.ts'

/** Reads the key that signs the releases. It is made for the first one, and installed applications accept no other. */
export function readOrMakeKey(file: string, lastRelease: Release | undefined): KeyObject {
  if (!lastRelease && !existsSync(file)) {
    const { privateKey } = generateKeyPairSync('ed25519')
    writeFileSync(file, privateKey.export({ type: 'pkcs8', format: 'pem' }), { mode: 0o600, flag: 'wx' })
    console.log(`${file} is a new key. Keep it safe: installed applications accept updates with this key only.`)
  }
  const key = createPrivateKey(readFileSync(file))
  if (key.asymmetricKeyType !== 'ed25519') throw new Error(`${file} holds no Ed25519 key`)
  try {
    if (lastRelease) checkSignature(lastRelease, publicPart(key))
  } catch (cause) {
    throw new Error(`${file} is not the key of the last release, ${lastRelease!.version}`, { cause })
  }
  return key
}

export function publicPart(key: KeyObject): string {
  return createPublicKey(key).export({ type: 'spki', format: 'der' }).toString('base64')
}

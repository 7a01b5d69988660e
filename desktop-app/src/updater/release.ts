import { createPublicKey, verify } from 'node:crypto'
import valid from 'semver/functions/valid.js'

/** The newest version as the feed's channel file, such as `stable.json`, describes it. */
export interface Release {
  version: string
  /** The installer's URL, relative to the channel file. */
  file: string
  /** In bytes. */
  size: number
  /** The installer's digest, in base64. */
  sha512: string
  /** The publisher's Ed25519 signature of the string "VERSION SHA512", in base64. */
  signature: string
}

export function parseRelease(text: string): Release {
  const { version, file, size, sha512, signature } = JSON.parse(text) as Partial<Record<keyof Release, unknown>>
  const isComplete =
    typeof version === 'string' &&
    valid(version) === version &&
    typeof file === 'string' &&
    Number.isSafeInteger(size) &&
    typeof sha512 === 'string' &&
    typeof signature === 'string'
  if (!isComplete) throw new Error('The update feed describes no version')
  return { version, file, size: size as number, sha512, signature }
}

/** Throws unless the publisher has signed the release. `publisherKey` is a base64 DER public key. */
export function checkSignature({ version, sha512, signature }: Release, publisherKey: string): void {
  if (!publisherKey) throw new Error('Without the key of their publisher (updatePublisherKey) updates are not accepted')
  const key = createPublicKey({ key: Buffer.from(publisherKey, 'base64'), format: 'der', type: 'spki' })
  if (key.asymmetricKeyType !== 'ed25519') throw new Error('The key of the publisher is no Ed25519 key')
  const isSigned = verify(null, Buffer.from(`${version} ${sha512}`), key, Buffer.from(signature, 'base64'))
  if (!isSigned) throw new Error(`The publisher has not signed version ${version}`)
}

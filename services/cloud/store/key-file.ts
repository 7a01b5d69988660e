import { createHmac, randomBytes } from 'node:crypto'
import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { publishDraft } from './publish-draft.ts'

/** Reads the secret in this file, which only the user can read. The first caller creates it atomically. */
export function readOrMakeKey(file: string): string {
  if (!existsSync(file)) {
    publishDraft(file, (draft) => writeFileSync(draft, randomBytes(32).toString('hex'), { mode: 0o600 }))
  }
  const key = readFileSync(file, 'utf8').trim()
  if (!/^[0-9a-f]{64}$/.test(key)) throw new Error(`${file} must hold 64 hexadecimal digits`)
  return key
}

/** Derives a key for one purpose. It reveals neither the secret nor the keys for other purposes. */
export const keyFor = (purpose: string, secret: string): string =>
  createHmac('sha256', secret).update(purpose).digest('hex')

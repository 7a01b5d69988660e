import { createHmac, randomBytes, randomUUID } from 'node:crypto'
import { readFileSync, writeFileSync } from 'node:fs'
import { publishDraft } from './publish-draft.ts'

/** The secret in this file, which only the user can read. Whoever comes first makes it, whole or not at all. */
export function readOrMakeKey(file: string): string {
  const draft = `${file}.${randomUUID()}`
  writeFileSync(draft, randomBytes(32).toString('hex'), { mode: 0o600 })
  publishDraft(draft, file)
  const key = readFileSync(file, 'utf8').trim()
  if (!/^[0-9a-f]{64}$/.test(key)) throw new Error(`${file} must hold 64 hexadecimal digits`)
  return key
}

/** A key for one purpose, from which neither the secret nor another purpose's key can be found. */
export const keyFor = (purpose: string, secret: string): string =>
  createHmac('sha256', secret).update(purpose).digest('hex')

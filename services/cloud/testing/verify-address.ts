import { join } from 'node:path'
import { SignedTokens } from '../accounts/signed-tokens.ts'
import { keyFor, readOrMakeKey } from '../store/key-file.ts'

/** Confirms the address as the page behind a verification link does, without the mail. */
export async function verifyAddress({ port, folder }: { port: number; folder: string }, uid: string): Promise<void> {
  const tokens = new SignedTokens(keyFor('tokens', readOrMakeKey(join(folder, 'cloud.key'))))
  const code = tokens.sign({ use: 'verify', sub: uid }, 60)
  const answer = await fetch(`http://127.0.0.1:${port}/verify?code=${code}`, { method: 'POST' })
  if (!answer.ok) throw new Error(`The address of ${uid} could not be verified: ${await answer.text()}`)
}

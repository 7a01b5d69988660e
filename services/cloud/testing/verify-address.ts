import { join } from 'node:path'
import { SignedTokens } from '../accounts/signed-tokens.ts'
import { keyFor, readOrMakeKey } from '../store/key-file.ts'

/** Opens the link that a verification mail would hold, without the mail. */
export async function verifyAddress({ port, folder }: { port: number; folder: string }, uid: string): Promise<void> {
  const tokens = new SignedTokens(keyFor('tokens', readOrMakeKey(join(folder, 'cloud.key'))))
  const answer = await fetch(`http://127.0.0.1:${port}/verify?code=${tokens.sign({ use: 'verify', sub: uid }, 60)}`)
  if (!answer.ok) throw new Error(`The address of ${uid} could not be verified: ${await answer.text()}`)
}

import { SignedTokens } from '../accounts/signed-tokens.ts'
import type { Documents } from '../documents/documents.ts'
import { roomSchema } from './records.ts'

/** A token is good for joining only, so that it is of no use to somebody who has left the room. */
export const tokenSeconds = 5 * 60

/** The names of a room's two conferences, in their addresses. */
export const conferencesOf = (room: string) => ({ capture: room, av: `av-${room}` })

/** Tells our own conference server on this port who is no longer a member of a room. It ends their calls. */
export function endCallsOfFormerMembers(documents: Documents, port: number, key: string): () => void {
  const tokens = new SignedTokens(key)
  return documents.watch('orvelles', (changes) => {
    for (const { before, after } of changes) {
      const members = after?.as(roomSchema)?.members ?? []
      for (const userId of before?.as(roomSchema)?.members ?? []) {
        if (members.includes(userId)) continue
        const conferences = Object.values(conferencesOf(before!.id))
        const removal = { use: 'removal', userId, conferences, issuedAt: Date.now() }
        tell(port, tokens.sign(removal, tokenSeconds)).catch((error: unknown) =>
          console.error(`${userId} may still be in a call of a room that they have left:`, error),
        )
      }
    }
  })
}

async function tell(port: number, token: string): Promise<void> {
  try {
    const answer = await fetch(`http://127.0.0.1:${port}/removal`, { headers: { Authorization: token } })
    if (!answer.ok) throw new Error(`The conference server answers with status ${answer.status}`)
  } catch (error) {
    const { code } = ((error as Error).cause ?? {}) as NodeJS.ErrnoException
    if (code !== 'ECONNREFUSED') throw error // Where no server runs, there is no call.
  }
}

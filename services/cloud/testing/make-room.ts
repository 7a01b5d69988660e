import { randomUUID } from 'node:crypto'
import type { Person } from './client.ts'

/** Creates a room with all these users as members: the first creates it, and the others join by invite. */
export async function makeRoom([host, ...guests]: Person[]): Promise<{ id: string; invite: string }> {
  const id = randomUUID()
  const room = { version: '2020-06-14', createdAt: new Date().toISOString(), id, name: 'Kitchen', members: [host!.uid] }
  const created = await host!.call('createOrvelle', {}, { orvelle: { ...room, creator: host!.uid, ephemeral: false } })
  const { invite } = (await created.json()) as { invite: { id: string } }
  for (const guest of guests) await guest.call('applyOrvelleInvite', { 'invite-id': invite.id })
  return { id, invite: invite.id }
}

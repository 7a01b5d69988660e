import type { OrvelleRecord } from '@orvelle/lib-ipc/contracts/types/rooms.ts'

/** The web address that invites to a room. The name in it is only there for people to read. */
export function inviteAddress(
  joinHost: string,
  { name, metadata }: Pick<OrvelleRecord, 'name' | 'metadata'>,
  inviteId: string,
): string {
  return `https://${joinHost}/${slugOf(name)}/${inviteId}${metadata?.slackChannel ? '?isSlack=true' : ''}`
}

function slugOf(name: string): string {
  const slug = name.replaceAll("'", '').replace(/[^A-Za-z0-9!.]+/g, '-')
  // These three would vanish from the address's path.
  return ['', '.', '..'].includes(slug) ? '-' : slug
}

import type { Element } from 'ltx'
import { element, namespaces } from '../signalling/element.ts'
import type { Member } from './member.ts'

export const focusId = 'focus'

/** The standard's numbers for what a presence tells besides. */
export const presenceStatus = { self: '110', removed: '307' } as const

/** Only the server says these things about a member. */
const reserved = ['x', 'identity', 'conference-properties', 'transcription-status']

/** What of a member's own presence the others may see. */
export const ownWords = (presence: Element): Element[] =>
  presence.children.filter(
    (child) => typeof child !== 'string' && !reserved.includes((child as Element).name),
  ) as Element[]

interface Standing {
  isModerator: boolean
  status?: string[]
}

export function presenceOf(member: Member, { isModerator, status = [] }: Standing): Element {
  const { id, name, avatar } = member.stream.access.user
  const user = element('user', {}, element('id', {}, id), element('name', {}, name), element('avatar', {}, avatar))
  const rank = isModerator ? { affiliation: 'owner', role: 'moderator' } : { affiliation: 'none', role: 'participant' }
  return element(
    'presence',
    {},
    ...member.presence,
    element('identity', {}, user),
    roomWords({ jid: member.stream.address, ...rank }, status),
  )
}

/** A member's last presence; `remover` is the moderator who made it leave. */
export function absenceOf(member: Member, status: string[], remover?: Member): Element {
  const words = roomWords({ jid: member.stream.address, affiliation: 'none', role: 'none' }, status)
  if (remover) words.getChild('item')!.cnode(element('actor', { nick: remover.id }))
  return element('presence', { type: 'unavailable' }, words)
}

/** The focus stands in the room like a member; by its address the others know it for what it is. */
export function focusPresence(domain: string): Element {
  const canRenew = element('property', { key: 'support-terminate-restart', value: true })
  return element(
    'presence',
    {},
    element('conference-properties', { xmlns: 'http://jitsi.org/protocol/focus' }, canRenew),
    roomWords({ jid: `${focusAddress(domain)}/${focusId}`, affiliation: 'owner', role: 'moderator' }, []),
  )
}

export const focusAddress = (domain: string): string => `focus@focus.${domain}`

const roomWords = (item: Record<string, string>, status: string[]): Element =>
  element(
    'x',
    { xmlns: namespaces.roomUser },
    element('item', item),
    ...status.map((code) => element('status', { code })),
  )

import type { Element } from 'ltx'
import { element, namespaces } from '../signalling/element.ts'
import type { Member } from './member.ts'

export const focusId = 'focus'

/** The status codes of XMPP's multi-user chat. */
export const presenceStatus = { self: '110', removed: '307' } as const

/** Presence elements that only the server may set. */
const reserved = ['x', 'identity', 'conference-properties', 'transcription-status']

/** The elements of a member's presence that are passed on to the others. */
export const publicElements = (presence: Element): Element[] =>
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
    mucUserElement({ jid: member.stream.address, ...rank }, status),
  )
}

/** The presence that announces a member's leave. `remover` is the moderator who removed them. */
export function leavePresenceOf(member: Member, status: string[], remover?: Member): Element {
  const words = mucUserElement({ jid: member.stream.address, affiliation: 'none', role: 'none' }, status)
  if (remover) words.getChild('item')!.cnode(element('actor', { nick: remover.id }))
  return element('presence', { type: 'unavailable' }, words)
}

/** The focus appears in the room as a member. Clients recognise it by its address. */
export function focusPresence(domain: string): Element {
  const canRenew = element('property', { key: 'support-terminate-restart', value: true })
  return element(
    'presence',
    {},
    element('conference-properties', { xmlns: 'http://jitsi.org/protocol/focus' }, canRenew),
    mucUserElement({ jid: `${focusAddress(domain)}/${focusId}`, affiliation: 'owner', role: 'moderator' }, []),
  )
}

export const focusAddress = (domain: string): string => `focus@focus.${domain}`

const mucUserElement = (item: Record<string, string>, status: string[]): Element =>
  element(
    'x',
    { xmlns: namespaces.roomUser },
    element('item', item),
    ...status.map((code) => element('status', { code })),
  )

import type { CallEntry } from './calls.ts'
import type { Friendship, Profile, Room } from './records.ts'

/** What the backend knows when it draws up somebody's view of his collaborators. */
export interface PresenceFacts {
  profileOf: (uid: string) => Profile
  emailOf: (uid: string) => string | undefined
  isOnline: (uid: string) => boolean
  /** Who is in the room's session now. */
  presentIn: (room: string) => Set<string>
  roomsOf: (uid: string) => Room[]
  around: (uid: string) => Set<string>
  friendship: (uid: string, other: string) => Friendship
  callsOf: (uid: string) => { incoming: CallEntry[]; outgoing: CallEntry[] }
}

export interface PresenceView {
  friends: Record<string, Friend>
  activeOrvelles: Record<string, { users: Face[] }>
  calls: { incoming: CallEntry[]; outgoing: CallEntry[] }
}
type Friend = ReturnType<typeof drawFriend>
type Face = ReturnType<typeof faceOf>

/**
 * One person's `user-presence` document: collaborators, rooms with people in them, and calls. Of the collaborators only
 * those who have changed since the last view are looked at anew.
 */
export function drawPresenceView(
  uid: string,
  facts: PresenceFacts,
  changed = facts.around(uid),
  last?: PresenceView,
): PresenceView {
  const rooms = facts.roomsOf(uid)
  const friends = { ...last?.friends }
  for (const other of changed) friends[other] = drawFriend(uid, other, facts)
  const active = rooms.flatMap(({ id }) => {
    const users = [...facts.presentIn(id)].filter((other) => other !== uid).map((other) => facts.profileOf(other))
    return users.length ? [[id, { users: users.map(faceOf) }] as const] : []
  })
  const { incoming, outgoing } = facts.callsOf(uid)
  const calls = { incoming: incoming.map((entry) => withTrueAddress(entry, facts)), outgoing }
  return { friends, activeOrvelles: Object.fromEntries(active), calls }
}

/** The caller wrote the record and could name anybody's address in it. */
function withTrueAddress({ call, ...entry }: CallEntry, facts: PresenceFacts): CallEntry {
  return { ...entry, call: { ...call, caller: { ...call.caller, email: facts.emailOf(call.createdBy) } } }
}

function drawFriend(uid: string, other: string, facts: PresenceFacts) {
  const { status, requester, lastMet = 0 } = facts.friendship(uid, other)
  const shared = facts.roomsOf(uid).filter(({ members }) => members.includes(other))
  // Where someone is shows to friends and to members of a common room; a room's id only to its members.
  const isClose = status === 'accepted' || shared.length > 0
  // Whoever invites a stranger by his address learns no more than that until he agrees.
  const isStranger = !isClose && !lastMet && requester === uid
  const email = facts.emailOf(other) ?? ''
  const { name, photo } = faceOf(isStranger ? { uid: other } : facts.profileOf(other))
  return {
    uid: other,
    name: name || email,
    photo,
    email,
    status: isClose ? statusOf(other, facts) : 'offline',
    fav: { status, ...(requester && { requester }) },
    lastMet,
    activeOrvelles: shared.filter(({ id }) => facts.presentIn(id).has(other)).map(({ id }) => ({ orvelleId: id })),
  }
}

const faceOf = ({ uid, name, photo }: Profile) => ({ uid, name: name ?? null, photo: photo ?? null })

function statusOf(uid: string, facts: PresenceFacts): string {
  if (!facts.isOnline(uid)) return 'offline'
  return facts.roomsOf(uid).some(({ id }) => facts.presentIn(id).has(uid)) ? 'in-session' : 'available'
}

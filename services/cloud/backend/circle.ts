import { DocumentIndex } from '../documents/document-index.ts'
import type { Documents } from '../documents/documents.ts'
import { type Friendship, friendshipSchema, type Room, roomSchema } from './records.ts'

/** Which users know each other, through shared rooms or friendship. */
export class Circle {
  readonly #documents: Documents
  readonly #rooms: DocumentIndex
  readonly #friendships: DocumentIndex

  constructor(documents: Documents) {
    this.#documents = documents
    this.#rooms = new DocumentIndex(documents, 'orvelles', (room) => room.as(roomSchema)?.members)
    this.#friendships = new DocumentIndex(documents, 'friendships', (record) => record.as(friendshipSchema)?.users)
  }

  roomsOf(uid: string): Room[] {
    return this.#rooms.get(uid).map((room) => room.as(roomSchema)!)
  }

  /**
   * Returns the users who share a room with this user, are friends, requested a friendship, or met them in a session.
   */
  around(uid: string): Set<string> {
    const people = new Set(this.roomsOf(uid).flatMap(({ members }) => members))
    for (const record of this.#friendships.get(uid)) {
      const { users, status, lastMet } = record.as(friendshipSchema)!
      // A stranger who has refused a request is a stranger again.
      if (status !== 'not-requested' || lastMet) for (const other of users) people.add(other)
    }
    people.delete(uid)
    return people
  }

  know(uid: string, other: string): boolean {
    return uid !== other && (this.friendship(uid, other).status === 'accepted' || shareRoom(this.roomsOf(uid), other))
  }

  friendship(uid: string, other: string): Friendship {
    const stored = this.#documents.read(friendshipPath(uid, other), friendshipSchema)
    return stored ?? { users: [uid, other], status: 'not-requested' }
  }

  changeFriendship(uid: string, other: string, changes: Partial<Friendship>): Friendship {
    const friendship = { ...this.friendship(uid, other), ...changes }
    this.#documents.put(friendshipPath(uid, other), friendship)
    return friendship
  }
}

/** The room of a call doesn't count: either of the two can make it, and the other doesn't see it. */
export const shareRoom = (rooms: Room[], other: string): boolean =>
  rooms.some(({ members, ephemeral }) => !ephemeral && members.includes(other))

/** The same path for both users, in either order. */
const friendshipPath = (uid: string, other: string) => `friendships/${[uid, other].sort().join('~')}`

import { isDeepStrictEqual } from 'node:util'
import { runGuarded } from '@orvelle/lib-base/run-guarded.ts'
import type { Accounts } from '../accounts/accounts.ts'
import type { Documents } from '../documents/documents.ts'
import type { Realtime } from '../realtime/realtime.ts'
import type { Tree } from '../realtime/tree.ts'
import { Calls } from './calls.ts'
import type { Circle } from './circle.ts'
import { buildPresenceView, emptyProfile, type PresenceFacts, type PresenceView } from './presence-view.ts'
import { friendshipSchema, profileSchema, roomSchema } from './records.ts'
import { peopleIn } from './sessions.ts'

/** Keeps the `user-presence` documents current: each change updates the views of the users who can see it. */
export class Presence {
  readonly #documents: Documents
  readonly #accounts: Accounts
  readonly #circle: Circle
  readonly #calls: Calls
  readonly #realtime: Realtime
  /** The users whose views are stale, each with the collaborators who changed. Undefined means all of them. */
  readonly #due = new Map<string, Set<string> | undefined>()

  constructor(documents: Documents, realtime: Realtime, circle: Circle, accounts: Accounts) {
    this.#accounts = accounts
    this.#documents = documents
    this.#circle = circle
    const isInUse = (room: string) => peopleIn(realtime.get(`orvelle-sessions/${room}`)).size > 0
    this.#calls = new Calls(documents, isInUse, (people) => this.#renew(people))
    this.#realtime = realtime
    this.#follow(documents, realtime)
    for (const { id } of documents.list('users')) this.#renew([id])
  }

  end(): void {
    this.#calls.end()
  }

  #follow(documents: Documents, realtime: Realtime): void {
    documents.watch('users', (changes) => {
      for (const { before, after } of changes) {
        const [was, is] = [before, after].map((user) => user?.as(profileSchema))
        if (!isDeepStrictEqual(was, is)) this.#show((after ?? before)!.id)
      }
    })
    documents.watch('orvelles', (changes) => {
      for (const { before, after } of changes) {
        const [were, are] = [before, after].map((room) => room?.as(roomSchema)?.members ?? [])
        if (!isDeepStrictEqual(were, are)) this.#renew([...were!, ...are!])
      }
    })
    documents.watch('friendships', (changes) => {
      for (const { after } of changes) this.#renew(after?.as(friendshipSchema)?.users ?? [])
    })
    realtime.watchKind('users-online', (uid, before, after) => {
      if (isOnline(before) !== isOnline(after)) this.#show(uid)
    })
    realtime.watchKind('orvelle-sessions', (_room, before, after) => {
      const [were, are] = [peopleIn(before), peopleIn(after)]
      for (const uid of new Set([...were, ...are])) if (were.has(uid) !== are.has(uid)) this.#show(uid)
    })
  }

  /** Marks a user as changed, in their own view and in all views that show them. */
  #show(uid: string): void {
    this.#renew([uid])
    for (const other of this.#circle.around(uid)) {
      if (!this.#due.has(other)) this.#due.set(other, new Set())
      this.#due.get(other)?.add(uid)
    }
  }

  /** Schedules these users' views for recomputing, once for all changes in this turn of the event loop. */
  #renew(people: Iterable<string>): void {
    if (!this.#due.size) setImmediate(() => this.#draw())
    for (const uid of people) this.#due.set(uid, undefined)
  }

  #draw(): void {
    const facts = this.#gatherFacts()
    const due = [...this.#due]
    this.#due.clear()
    for (const [uid, changed] of due)
      runGuarded(`Skipped the view of ${uid}:`, () => this.#buildView(uid, facts, changed))
  }

  #buildView(uid: string, facts: PresenceFacts, changed: Set<string> | undefined): void {
    if (!this.#documents.get(`users/${uid}`)) return
    const path = `user-presence/${uid}`
    // Only this class writes the views, and they don't outlive the process.
    const last = this.#documents.get(path)?.data as unknown as PresenceView | undefined
    const view = last && changed ? buildPresenceView(uid, facts, changed, last) : buildPresenceView(uid, facts)
    if (!isDeepStrictEqual(last, view)) this.#documents.put(path, view)
  }

  /** Memoised for one turn, because many views read the same facts. */
  #gatherFacts(): PresenceFacts {
    const circle = this.#circle
    return {
      profileOf: remember((uid) => this.#documents.read(`users/${uid}`, profileSchema) ?? emptyProfile(uid)),
      emailOf: (uid) => this.#accounts.get(uid)?.email,
      isOnline: remember((uid) => isOnline(this.#realtime.get(`users-online/${uid}`))),
      presentIn: remember((room) => peopleIn(this.#realtime.get(`orvelle-sessions/${room}`))),
      roomsOf: remember((uid) => circle.roomsOf(uid)),
      around: (uid) => circle.around(uid),
      friendship: (uid, other) => circle.friendship(uid, other),
      callsOf: (uid) => this.#calls.of(uid),
    }
  }
}

function remember<Fact>(look: (id: string) => Fact): (id: string) => Fact {
  const known = new Map<string, Fact>()
  return (id) => {
    if (!known.has(id)) known.set(id, look(id))
    return known.get(id)!
  }
}

function isOnline(devices: Tree): boolean {
  return Object.values((devices ?? {}) as Record<string, { online?: boolean }>).some((device) => device.online === true)
}

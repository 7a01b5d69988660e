import { DocumentIndex } from '../documents/document-index.ts'
import type { Documents, StoredDocument } from '../documents/documents.ts'
import { forgetRoom } from './forget-room.ts'
import type { Call, Room } from './records.ts'

/** How long an answered or missed call stays listed, so that everybody's devices learn how it ended. */
const afterglowMs = 60_000
const forgetAfterMs = 24 * 3600_000

export interface CallEntry {
  id: string
  call: Call
  modifiedAt: number
}

const isWaiting = ({ status, users }: Call) =>
  status === 'pending' && Object.values(users).some((callee) => callee.status === 'pending')

/** When time alone changes the call: somebody misses it, or it leaves the lists. Never for a call that is over. */
function nextTurnOf(call: Call, now: number): number | undefined {
  if (call.status === 'user-cancelled') return undefined
  const turn = isWaiting(call) ? call.expiresAt : call.modifiedAt + afterglowMs
  return isWaiting(call) || turn > now ? turn : undefined
}

/** Who hasn't answered has missed the call. */
function missCall(call: Call, now: number): Partial<Call> {
  const users = Object.entries(call.users).map(([uid, callee]) => {
    return [uid, callee.status === 'pending' ? { ...callee, status: 'missed' } : callee]
  })
  return { users: Object.fromEntries(users) as Call['users'], modifiedAt: now }
}

/** Direct calls: who is ringing whom, and what becomes of a call that nobody answers. */
export class Calls {
  readonly #documents: Documents
  readonly #byPerson: DocumentIndex
  readonly #timers = new Map<string, NodeJS.Timeout>()
  readonly #onTurn: (people: string[]) => void

  constructor(documents: Documents, onTurn: (people: string[]) => void) {
    this.#documents = documents
    this.#onTurn = onTurn
    this.#forgetOld()
    this.#byPerson = new DocumentIndex(documents, 'calls2', (data) => (data as unknown as Call).orvelle.members)
    for (const document of documents.list('calls2')) this.#schedule(document)
    documents.watch('calls2', (changes) => {
      for (const { after } of changes) if (after) this.#schedule(after)
    })
  }

  /** The calls that still concern this person. */
  of(uid: string): { incoming: CallEntry[]; outgoing: CallEntry[] } {
    const entries = this.#byPerson.get(uid).map(({ id, data }) => {
      const call = data as unknown as Call
      return { id, call, modifiedAt: call.modifiedAt }
    })
    const open = entries.filter(({ call }) => nextTurnOf(call, Date.now()) !== undefined)
    return {
      incoming: open.filter(({ call }) => call.createdBy !== uid),
      outgoing: open.filter(({ call }) => call.createdBy === uid),
    }
  }

  end(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer)
  }

  #schedule({ path, data }: StoredDocument): void {
    const call = data as unknown as Call
    clearTimeout(this.#timers.get(path))
    this.#timers.delete(path)
    this.#onTurn(call.orvelle.members)
    const turn = nextTurnOf(call, Date.now())
    if (turn === undefined) return
    const timer = setTimeout(
      () => {
        this.#timers.delete(path)
        if (isWaiting(call)) this.#documents.patch(path, missCall(call, Date.now()))
        else this.#onTurn(call.orvelle.members)
      },
      Math.max(0, turn - Date.now()),
    )
    this.#timers.set(path, timer.unref())
  }

  /** Calls of the past go, and with them the rooms that were made for them. */
  #forgetOld(): void {
    for (const { path, data } of this.#documents.list('calls2')) {
      const { modifiedAt, orvelle, createdBy } = data as unknown as Call
      if (modifiedAt > Date.now() - forgetAfterMs) continue
      this.#documents.remove(path)
      // The caller wrote the record, so the room that it names may be another's.
      const room = this.#documents.get(`orvelles/${orvelle.id}`)?.data as unknown as Room | undefined
      if (room?.ephemeral && room.creator === createdBy) forgetRoom(this.#documents, room)
    }
  }
}

import { isDeepStrictEqual } from 'node:util'
import * as v from 'valibot'
import { callSchema, endpointsSchema, mailSchema, profileSchema, roomSchema } from '../backend/records.ts'
import { isRecord } from '../http/parse.ts'

type Content = Record<string, unknown>

/** One request, as far as it matters to whether it is allowed. */
export interface Question {
  /** The caller; nobody when no one is signed in. */
  uid: string | undefined
  /** What the names in braces of the table's path stand for. */
  ids: Record<string, string>
  /** What is there now; absent when there is nothing. */
  stored: Content | undefined
  /** What the caller wants there. */
  written: Content | undefined
  find: (path: string) => Content | undefined
  /** Whether two people share a room or are friends. */
  know: (uid: string, other: string) => boolean
  isVerified: (uid: string) => boolean
}
export type Condition = (question: Question) => boolean

export const anyone: Condition = () => true
export const signedIn: Condition = ({ uid }) => uid !== undefined
export const verified: Condition = ({ uid, isVerified }) => uid !== undefined && isVerified(uid)
export const own: Condition = ({ uid, ids }) => uid !== undefined && ids.uid === uid

/** The caller is a member of the room {room}. */
export const isMember: Condition = ({ uid, ids, find }) => includes(find(`orvelles/${ids.room}`)?.members, uid)

/** A profile can't claim a verification that its account doesn't have. */
export const ownProfile: Condition = (question) =>
  own(question) &&
  (!question.written?.emailVerified || verified(question)) &&
  v.is(profileSchema, question.written) &&
  question.written.uid === question.uid

export const ownFeedback: Condition = ({ uid, written }) => uid !== undefined && written?.uid === uid

export const ownDevice: Condition = ({ uid, ids, written }) =>
  uid !== undefined &&
  written?.uid === uid &&
  typeof written.deviceId === 'string' &&
  ids.device === `${uid}@${written.deviceId}`

export const answersManagement: Condition = (question) =>
  own(question) && changesOnly(question, ['requests', 'lastUpdated'])

/** Members change a room's looks and their own favourite mark; who is a member is decided by cloud functions alone. */
export const editsRoom: Condition = (question) => {
  const { uid, stored, written } = question
  const othersWho = (room: Content | undefined) => listIn(room, 'favoritedBy').filter((other) => other !== uid)
  return (
    isMember(question) &&
    v.is(roomSchema, written) &&
    changesOnly(question, ['name', 'password', 'icon', 'favoritedBy', 'metadata', 'lastUpdated']) &&
    isDeepStrictEqual(othersWho(stored), othersWho(written)) &&
    isDeepStrictEqual(recordIn(stored, 'metadata').slackChannel, recordIn(written, 'metadata').slackChannel)
  )
}

/** The one room that a client makes itself: the passing one of a direct call to somebody whom the caller knows. */
export const opensCallRoom: Condition = (question) =>
  question.written?.id === question.ids.room && isCallRoom(question.written, question)

export const placesCall: Condition = (question) => {
  const { uid, written } = question
  return (
    v.is(callSchema, written) &&
    written.createdBy === uid &&
    written.caller.uid === uid &&
    written.status === 'pending' &&
    isCallRoom(written.orvelle, question) &&
    isDeepStrictEqual(Object.keys(written.users), written.orvelle.members.slice(1)) &&
    Object.values(written.users).every(({ status }) => status === 'pending')
  )
}

/** A call that is gone may be asked for: the answer tells nothing, and a late change must learn of it. */
export const inCall: Condition = ({ uid, stored }) =>
  uid !== undefined && (!stored || includes(recordIn(stored, 'orvelle').members, uid))

/** The caller confirms or cancels; a callee changes only their own answer. */
export const changesCall: Condition = (question) => {
  const { uid, stored, written } = question
  if (!inCall(question) || !v.is(callSchema, written)) return false
  if (stored?.createdBy === uid) return changesOnly(question, ['status', 'modifiedAt'])
  const before = recordIn(stored, 'users')
  const isUntouched = (callee: string) => callee === uid || isDeepStrictEqual(written.users[callee], before[callee])
  const answer = written.users[uid!]?.status
  return (
    changesOnly(question, ['users', 'modifiedAt']) &&
    Object.keys(written.users).every(isUntouched) &&
    (answer === 'accepted' || answer === 'declined')
  )
}

/** An invitation by mail goes out for an invite that opens one of the sender's own rooms. */
export const invitesToOwnRoom: Condition = (question) => {
  const { uid, written, find } = question
  if (!verified(question) || !v.is(mailSchema, written)) return false
  const room = find(`invites/${written.inviteID}`)?.orvelle
  return (
    written.template.name === 'email_invite' &&
    !written.delivery &&
    typeof room === 'string' &&
    includes(find(`orvelles/${room}`)?.members, uid)
  )
}

/** A device refreshes or gives back the place in the conference that it was given. */
export const keepsOwnEndpoints: Condition = (question) => {
  const { uid, stored, written } = question
  const changed = changedNames(stored, written)
  const isOwnChange = (endpoint: string) =>
    recordIn(stored, endpoint).uid === uid &&
    (written?.[endpoint] === undefined ||
      changedNames(recordIn(stored, endpoint), recordIn(written, endpoint)).every((name) => name === 'seen'))
  if (!signedIn(question) || !v.is(endpointsSchema, written)) return false
  return changed.length > 0 ? changed.every(isOwnChange) : isMember(question)
}

/** In a session's record everybody enters and removes only their own devices. */
export const keepsOwnEntries: Condition = (question) => {
  const { uid, stored, written } = question
  const isOwnEntry = (list: string) => (id: string) =>
    [stored, written].every((record) => {
      const entry = recordIn(record, list)[id]
      return entry === undefined || (isRecord(entry) && entry.uid === uid)
    })
  return (
    isMember(question) &&
    ['joined', 'active', 'left'].every(
      (list) =>
        isRecord(written?.[list] ?? {}) &&
        changedNames(recordIn(stored, list), recordIn(written, list)).every(isOwnEntry(list)),
    )
  )
}

function isCallRoom(room: unknown, question: Question): boolean {
  const { uid, know } = question
  if (!verified(question) || !v.is(roomSchema, room)) return false
  const [caller, callee, ...more] = room.members
  const isPlain = room.ephemeral && !room.favoritedBy && !room.metadata
  return (
    isPlain && room.creator === uid && caller === uid && !more.length && callee !== undefined && know(caller, callee)
  )
}

const changesOnly = ({ stored, written }: Question, names: string[]): boolean =>
  stored !== undefined && changedNames(stored, written).every((name) => names.includes(name))

function changedNames(before: Content = {}, after: Content = {}): string[] {
  const names = new Set([...Object.keys(before), ...Object.keys(after)])
  return [...names].filter((name) => !isDeepStrictEqual(before[name], after[name]))
}

const includes = (list: unknown, one: unknown): boolean =>
  one !== undefined && Array.isArray(list) && list.includes(one)

function recordIn(record: Content | undefined, name: string): Content {
  const inner = record?.[name]
  return isRecord(inner) ? inner : {}
}

function listIn(record: Content | undefined, name: string): unknown[] {
  const inner = record?.[name]
  return Array.isArray(inner) ? inner : []
}

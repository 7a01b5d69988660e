import { isDeepStrictEqual } from 'node:util'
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
}
export type Condition = (question: Question) => boolean

export const anyone: Condition = () => true
export const signedIn: Condition = ({ uid }) => uid !== undefined
export const own: Condition = ({ uid, ids }) => uid !== undefined && ids.uid === uid

/** The caller is a member of the room {room}. */
export const isMember: Condition = ({ uid, ids, find }) => includes(find(`orvelles/${ids.room}`)?.members, uid)

/** Others are shown a profile's name, address and picture. */
export const ownProfile: Condition = (question) =>
  own(question) &&
  question.written?.uid === question.uid &&
  ['name', 'email', 'photo'].every((field) => typeof (question.written?.[field] ?? '') === 'string')

export const ownFeedback: Condition = ({ uid, written }) => uid !== undefined && written?.uid === uid

export const ownDevice: Condition = ({ uid, ids, written }) =>
  uid !== undefined && written?.uid === uid && ids.device === `${uid}@${String(written.deviceId)}`

export const answersManagement: Condition = (question) =>
  own(question) && changesOnly(question, ['requests', 'lastUpdated'])

/** Members change a room's looks and their own favourite mark; who is a member is decided by cloud functions alone. */
export const editsRoom: Condition = (question) => {
  const { uid, stored, written } = question
  const othersWho = (room: Content | undefined) => listIn(room, 'favoritedBy').filter((other) => other !== uid)
  return (
    isMember(question) &&
    typeof written?.name === 'string' &&
    changesOnly(question, ['name', 'password', 'icon', 'favoritedBy', 'metadata', 'lastUpdated']) &&
    isDeepStrictEqual(othersWho(stored), othersWho(written)) &&
    recordIn(stored, 'metadata').slackChannel === recordIn(written, 'metadata').slackChannel
  )
}

/** The one room that a client makes itself: the passing one of a direct call to somebody whom the caller knows. */
export const opensCallRoom: Condition = ({ uid, ids, written, know }) =>
  written?.id === ids.room && written?.ephemeral === true && isCallRoomOf(uid, written, know)

export const placesCall: Condition = ({ uid, written, know }) => {
  const room = recordIn(written, 'orvelle')
  const callees = recordIn(written, 'users')
  return (
    written?.createdBy === uid &&
    written?.status === 'pending' &&
    typeof written.expiresAt === 'number' &&
    recordIn(written, 'caller').uid === uid &&
    isCallRoomOf(uid, room, know) &&
    isDeepStrictEqual(Object.keys(callees), listIn(room, 'members').slice(1)) &&
    Object.keys(callees).every((callee) => recordIn(callees, callee).status === 'pending')
  )
}

/** A call that is gone may be asked for: the answer tells nothing, and a late change must learn of it. */
export const inCall: Condition = ({ uid, stored }) =>
  uid !== undefined && (!stored || includes(recordIn(stored, 'orvelle').members, uid))

/** The caller confirms or cancels; a callee answers for himself. */
export const changesCall: Condition = (question) => {
  const { uid, stored, written } = question
  if (!inCall(question)) return false
  if (stored?.createdBy === uid) return changesOnly(question, ['status', 'modifiedAt'])
  const before = recordIn(stored, 'users')
  const after = recordIn(written, 'users')
  const isUntouched = (callee: string) => callee === uid || isDeepStrictEqual(after[callee], before[callee])
  return (
    changesOnly(question, ['users', 'modifiedAt']) &&
    Object.keys(after).every(isUntouched) &&
    ['accepted', 'declined'].includes(String(recordIn(after, uid!).status))
  )
}

/** An invitation by mail goes out for an invite that opens one of the sender's own rooms. */
export const invitesToOwnRoom: Condition = ({ uid, written, find }) => {
  const template = recordIn(written, 'template')
  const { inviteLink, inviterName } = recordIn(template, 'data')
  const invite = find(`invites/${String(written?.inviteID)}`)
  return (
    typeof written?.to === 'string' &&
    template.name === 'email_invite' &&
    typeof inviterName === 'string' &&
    typeof inviteLink === 'string' &&
    inviteLink.includes(String(written.inviteID)) &&
    includes(find(`orvelles/${String(invite?.orvelle)}`)?.members, uid)
  )
}

/** A device refreshes or gives back the place in the conference that it was given. */
export const keepsOwnEndpoints: Condition = ({ uid, stored, written }) =>
  changedNames(stored, written).every((endpoint) => {
    const before = recordIn(stored, endpoint)
    const after = written?.[endpoint]
    return before.uid === uid && (after === undefined || (isRecord(after) && after.uid === uid))
  })

/** In a session's record everybody enters and removes himself. */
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

function isCallRoomOf(uid: string | undefined, room: Content, know: Question['know']): boolean {
  const [caller, callee, ...more] = listIn(room, 'members')
  const isTheirs = uid !== undefined && room.creator === uid && caller === uid && !more.length
  return isTheirs && typeof callee === 'string' && know(uid, callee)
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

import type { Circle } from '../backend/circle.ts'
import type { Friendship } from '../backend/records.ts'
import { textOf } from '../http/parse.ts'
import { RequestError } from '../http/request-error.ts'
import type { CloudFunction } from './cloud-function.ts'

/** The fields of a friendship that clients see. */
const forClient = ({ status, requester }: Friendship) => ({ status, ...(requester && { requester }) })

/** Two users who ask each other become friends at once. */
export function askForFriendship(circle: Circle, uid: string, friend: string): Friendship {
  const friendship = circle.friendship(uid, friend)
  const { status, requester = uid } = friendship
  if (status === 'accepted' || (status === 'requested' && requester === uid)) return friendship
  return circle.changeFriendship(uid, friend, { status: status === 'requested' ? 'accepted' : 'requested', requester })
}

/** Sends a friend request to a user whom the caller knows. */
export const friendRequest: CloudFunction = ({ uid, body }, { circle, accounts }) => {
  const friend = textOf(body.friendUid, 'friendUid')
  if (!circle.around(uid).has(friend) || !accounts.get(friend)?.emailVerified) {
    throw new RequestError('PERMISSION_DENIED', 'You have not met this person')
  }
  return forClient(askForFriendship(circle, uid, friend))
}

export const friendRequestAnswer: CloudFunction = ({ uid, body }, { circle }) => {
  const requester = textOf(body.requesterUid, 'requesterUid')
  const friendship = circle.friendship(uid, requester)
  if (friendship.status !== 'requested' || friendship.requester !== requester) {
    throw new RequestError('NOT_FOUND', 'There is no request to answer')
  }
  if (body.status === 'accepted') return forClient(circle.changeFriendship(uid, requester, { status: 'accepted' }))
  const refused = { status: 'not-requested', requester: undefined } as const
  return forClient(circle.changeFriendship(uid, requester, refused))
}

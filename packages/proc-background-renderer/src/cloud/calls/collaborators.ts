import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import type { Friendship } from '@orvelle/lib-ipc/contracts/types/collaborators.ts'
import { callAuthenticatedCloudFunction, type CloudFunction } from '../functions/cloud-functions.ts'
import { errorTextOf } from '../functions/error-text-of.ts'

/** Asks another user to become a friend. */
export const requestFriend = (user: UserProfile, friendUid: string): Promise<Friendship> =>
  changeFriendship('friendRequest', 'requestFriend', user, { friendUid })

export const answerFriendRequest = (
  user: UserProfile,
  requesterUid: string,
  status: 'accepted' | 'rejected',
): Promise<Friendship> => changeFriendship('friendRequestAnswer', 'friendRequestAnswer', user, { requesterUid, status })

async function changeFriendship(
  name: CloudFunction,
  title: string,
  user: UserProfile,
  request: Record<string, string>,
): Promise<Friendship> {
  const body = { uid: user.uid, ...request }
  const answer = await callAuthenticatedCloudFunction(name, user, { method: 'POST', body })
  if (!answer.ok) throw new Error(`Error in ${title}: ${errorTextOf(await answer.text())}`)
  return answer.json() as Promise<Friendship>
}

import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { auth } from '../firebase-app.ts'

/** Returns the token that authenticates the user to the cloud. Rejects if another user is signed in. */
export function identityToken({ uid }: Pick<UserProfile, 'uid'>): Promise<string> {
  const user = auth.currentUser
  if (user?.uid === uid) return user.getIdToken()
  return Promise.reject(new Error('error preparing cloud function call: current user does not match user records'))
}

import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { auth } from '../firebase-app.ts'

/** Proves to the cloud who calls; fails when someone else is signed in. */
export function identityToken({ uid }: Pick<UserProfile, 'uid'>): Promise<string> {
  const user = auth.currentUser
  if (user?.uid === uid) return user.getIdToken()
  return Promise.reject(new Error('error preparing cloud function call: current user does not match user records'))
}

import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getDoc, setDoc, Timestamp } from 'firebase/firestore'
import { documentAt } from '../stored.ts'

const logger = rootLogger.namespace('firebase')

/** Replaces the stored profile entirely. */
export async function saveProfile(profile: UserProfile): Promise<void> {
  logger.info('Writing user data to firestore', { uid: profile.uid })
  await setDoc(documentAt('users', profile.uid), { ...profile, lastUpdated: Timestamp.now() })
}

export async function fetchProfile({ uid }: Pick<UserProfile, 'uid'>): Promise<UserProfile | null> {
  logger.info('Reading user from firestore', { uid })
  return (await getDoc(documentAt<UserProfile>('users', uid))).data() ?? null
}

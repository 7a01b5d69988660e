import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { getDoc, setDoc, Timestamp } from 'firebase/firestore'
import { documentAt } from '../stored.ts'

const logger = rootLogger.namespace('firebase')

export async function saveProfile(changes: Partial<UserProfile> & Pick<UserProfile, 'uid'>): Promise<void> {
  logger.info('Writing user data to firestore', { uid: changes.uid })
  await setDoc(documentAt('users', changes.uid), { ...changes, lastUpdated: Timestamp.now() }, { merge: true })
}

export async function fetchProfile({ uid }: Pick<UserProfile, 'uid'>): Promise<UserProfile | null> {
  logger.info('Reading user from firestore', { uid })
  return (await getDoc(documentAt<UserProfile>('users', uid))).data() ?? null
}

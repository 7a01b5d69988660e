import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { onSnapshot, type Unsubscribe } from 'firebase/firestore'
import { documentAt } from '../stored.ts'

const logger = rootLogger.namespace('auth')

/** Calls back whenever the profile says that the address is verified; the cloud sets that flag. */
export const followEmailVerification = (uid: string, onVerified: () => void): Unsubscribe =>
  onSnapshot(
    documentAt<UserProfile>('users', uid),
    (found) => {
      if (!found.data()?.emailVerified) return
      logger.info('Email successfully verified')
      onVerified()
    },
    (error) => logger.report('Lost the email verification', error),
  )

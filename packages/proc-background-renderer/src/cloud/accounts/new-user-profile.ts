import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { TEST_RUNNER } from '@orvelle/lib-ipc/process/build-environment.ts'
import type { User } from 'firebase/auth'
import { Timestamp } from 'firebase/firestore'

/** The profile of a user who signs in for the first time. */
export const newUserProfile = ({ uid, displayName, email, photoURL }: User): UserProfile => ({
  version: '2021-01-25',
  uid,
  name: displayName || null,
  email: email || null,
  photo: photoURL || null,
  showTour: true,
  theme: 'system',
  warnIfSharingNWindows: 3,
  onJoin: { muteMicOnJoin: false, shareAllWindowsOnJoin: false, minimizeWindowsBeforeJoin: false },
  emailVerified: TEST_RUNNER,
  lastUpdated: Timestamp.now(),
})

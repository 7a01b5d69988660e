import type { UserProfile } from '@orvelle/lib-ipc/contracts/types/accounts.ts'
import { TEST_RUNNER } from '@orvelle/lib-ipc/process/build-environment.ts'
import type { User } from 'firebase/auth'
import { Timestamp } from 'firebase/firestore'
import { readSignUpName } from './sign-up-name.ts'

/** The profile of a user who signs in for the first time. */
export function newUserProfile({ uid, displayName, email, emailVerified, photoURL }: User): UserProfile {
  const chosenName = email && readSignUpName(email)
  return {
    version: '2021-01-25',
    uid,
    name: chosenName || displayName || null,
    ...(chosenName && { customName: true }),
    email: email || null,
    photo: photoURL || null,
    showTour: true,
    theme: 'system',
    warnIfSharingNWindows: 3,
    onJoin: { muteMicOnJoin: false, shareAllWindowsOnJoin: false, minimizeWindowsBeforeJoin: false },
    emailVerified: emailVerified || TEST_RUNNER,
    lastUpdated: Timestamp.now(),
  }
}

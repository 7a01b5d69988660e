import { noop } from 'es-toolkit'
import { onSnapshot } from 'firebase/firestore'
import { auth } from './firebase-app.ts'
import { roomsOf } from './rooms/room-records.ts'
import { documentAt } from './stored.ts'

const keptMs = 10_000

/**
 * Loads the signed-in user's profile and rooms while the Main Menu's page is still loading. The SDK answers a read
 * from a running listener without asking the cloud again. Failures are left to those reads.
 */
export async function prefetchAccount(): Promise<void> {
  await auth.authStateReady()
  const user = auth.currentUser
  if (!user) return
  const listeners = [onSnapshot(documentAt('users', user.uid), noop, noop), onSnapshot(roomsOf(user), noop, noop)]
  for (const stop of listeners) setTimeout(stop, keptMs)
}

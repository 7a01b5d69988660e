import { onDisconnect, onValue, ref, set } from 'firebase/database'
import { firestore, type Person } from './client.ts'

const { collection, doc, onSnapshot, query, setDoc, where } = firestore

/** Follows the records that the application follows, and shows the device online for as long as it is connected. */
export async function comeOnline(
  { documents, realtime, uid }: Pick<Person, 'documents' | 'realtime' | 'uid'>,
  onView: (view: { get(field: string): unknown }) => void = () => undefined,
): Promise<void> {
  onSnapshot(query(collection(documents, 'orvelles'), where('members', 'array-contains', uid)), () => undefined)
  onSnapshot(collection(documents, 'users', uid, 'invites'), () => undefined)
  onSnapshot(doc(documents, 'user-management', uid), () => undefined)
  onSnapshot(doc(documents, 'user-presence', uid), onView)
  await setDoc(doc(documents, 'users-online', `${uid}@bench`), { uid, deviceId: 'bench', status: 'online' })
  const device = ref(realtime, `users-online/${uid}/bench`)
  await new Promise<void>((resolve) => {
    onValue(ref(realtime, '.info/connected'), async (connected) => {
      if (connected.val() !== true) return
      await set(device, { online: true })
      await onDisconnect(device).set({ online: false })
      resolve()
    })
  })
}

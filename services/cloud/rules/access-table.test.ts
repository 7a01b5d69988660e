import { randomUUID } from 'node:crypto'
import { onDisconnect, onValue, ref, remove, set } from 'firebase/database'
import { getDownloadURL, ref as pictureRef, uploadString } from 'firebase/storage'
import { expect, test } from 'vitest'
import { firestore, type Person } from '../testing/client.ts'
import { makeRoom } from '../testing/make-room.ts'
import { startTestCloud } from '../testing/test-cloud.ts'

const { addDoc, collection, deleteDoc, doc, getDoc, getDocs, query, runTransaction, setDoc, updateDoc, where } =
  firestore

interface Ids {
  address: string
  ann: string
  bob: string
  room: string
  invite: string
  endpoint: string
  picture: string
}
type Attempt = (eve: Person, ids: Ids) => Promise<unknown>

const read =
  (path: (ids: Ids) => string): Attempt =>
  (eve, ids) =>
    getDoc(doc(eve.documents, path(ids)))
const write =
  (path: (ids: Ids) => string, data: (ids: Ids, eve: Person) => object): Attempt =>
  (eve, ids) =>
    setDoc(doc(eve.documents, path(ids)), data(ids, eve))
const call =
  (name: string, query: (ids: Ids) => Record<string, string>, body?: (ids: Ids) => object): Attempt =>
  async (eve, ids) => {
    const answer = await eve.call(name, query(ids), body?.(ids))
    if (!answer.ok) throw new Error(`${answer.status}`)
  }
const visit =
  (path: (ids: Ids) => string, form?: Record<string, string>): Attempt =>
  async (_eve, ids) => {
    const body = form && { method: 'POST', body: new URLSearchParams(form) }
    const answer = await fetch(`${ids.address}/${path(ids)}`, body)
    if (!answer.ok) throw new Error(`${answer.status}`)
  }
const times = { createdAt: 0, modifiedAt: 0, expiresAt: 60_000 }
const newRoom = randomUUID()
const roomQuery = ({ room }: Ids) => ({ 'orvelle-id': room })
const callRoom = ({ ann }: Ids, eve: Person) => ({
  id: newRoom,
  name: 'Orvelle',
  creator: eve.uid,
  members: [eve.uid, ann],
  ephemeral: true,
})

/** Requests by a stranger who knows every id. All must be refused. */
const attempts: Record<string, Attempt> = {
  'read a profile': read(({ ann }) => `users/${ann}`),
  'overwrite a profile': write(
    ({ ann }) => `users/${ann}`,
    ({ ann }) => ({ uid: ann, name: 'Eve' }),
  ),
  'read a room': read(({ room }) => `orvelles/${room}`),
  'join a room by writing': (eve, { room }) =>
    updateDoc(doc(eve.documents, 'orvelles', room), { members: firestore.arrayUnion(eve.uid) }),
  'replace a room': write(({ room }) => `orvelles/${room}`, callRoom),
  'delete a room': (eve, { room }) => deleteDoc(doc(eve.documents, 'orvelles', room)),
  'list invites': (eve) => getDocs(collection(eve.documents, 'invites')),
  "list somebody's invites": (eve, { ann }) => getDocs(collection(eve.documents, 'users', ann, 'invites')),
  'read a call': read(() => 'calls2/call'),
  'answer a call': (eve) => updateDoc(doc(eve.documents, 'calls2/call'), { [`users.${eve.uid}.status`]: 'accepted' }),
  'cancel a call in a transaction': (eve) =>
    runTransaction(eve.documents, async (transaction) => {
      const found = await transaction.get(doc(eve.documents, 'calls2/call'))
      transaction.update(found.ref, { status: 'user-cancelled' })
    }),
  'ring a stranger': (eve, ids) =>
    addDoc(collection(eve.documents, 'calls2'), {
      createdBy: eve.uid,
      caller: { uid: eve.uid },
      status: 'pending',
      ...times,
      orvelle: callRoom(ids, eve),
      users: { [ids.ann]: { status: 'pending' } },
    }),
  'make a room with a stranger': write(() => `orvelles/${newRoom}`, callRoom),
  'read mails': (eve) => getDocs(collection(eve.documents, 'mail')),
  'send an invitation to a foreign room': (eve, { invite }) => {
    const data = { inviteLink: `https://x/y/${invite}`, inviterName: 'Ann' }
    const mail = { to: 'bob@example.com', inviteID: invite, template: { name: 'email_invite', data } }
    return addDoc(collection(eve.documents, 'mail'), mail)
  },
  'watch presence': read(({ ann }) => `user-presence/${ann}`),
  "give a device's word": write(
    ({ ann }) => `users-online/${ann}@x`,
    ({ ann }) => ({ uid: ann, deviceId: 'x' }),
  ),
  'log somebody out': write(
    ({ ann }) => `user-management/${ann}`,
    () => ({ requests: [{ action: 'log-out' }] }),
  ),
  "take a member's place": (eve, { room, endpoint }) =>
    updateDoc(doc(eve.documents, 'session-resources', room), { [endpoint]: firestore.deleteField() }),
  'read friendships': (eve) => getDocs(collection(eve.documents, 'friendships')),
  'befriend by writing': write(
    ({ ann }) => `friendships/${ann}~x`,
    () => ({ status: 'accepted' }),
  ),
  'read API keys': (eve) => getDocs(collection(eve.documents, 'api-keys')),

  'follow a session': (eve, { room }) =>
    new Promise((resolve, reject) => void onValue(ref(eve.realtime, `orvelle-sessions/${room}`), resolve, reject)),
  'enter a session': (eve, { room }) => set(ref(eve.realtime, `orvelle-sessions/${room}/active/e`), { uid: eve.uid }),
  'throw out a member': (eve, { room }) => remove(ref(eve.realtime, `orvelle-sessions/${room}/active/a1`)),
  'throw out a member at leaving': (eve, { room }) =>
    onDisconnect(ref(eve.realtime, `orvelle-sessions/${room}/active/a1`)).remove(),
  'call somebody offline': (eve, { ann }) => set(ref(eve.realtime, `users-online/${ann}/laptop/online`), false),
  'take the whole database': (eve) =>
    new Promise((resolve, reject) => void onValue(ref(eve.realtime), resolve, reject)),

  'replace a picture': (eve, { picture }) =>
    uploadString(pictureRef(eve.pictures, picture), 'data:image/png;base64,AAAA', 'data_url'),
  'keep a picture that takes gigabytes to draw': (eve) => {
    const huge = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAWdgAAFnY'
    return uploadString(pictureRef(eve.pictures, `img/${eve.uid}/2026`), huge, 'data_url')
  },
  'show everybody such a picture from within a profile': (eve) =>
    updateDoc(doc(eve.documents, 'users', eve.uid), {
      photo: 'data:image/webp;base64,UklGRhwAAABXRUJQVlA4TA8AAAAvD+fDCQcQRY7+ByKi/wEA',
    }),
  "find a picture's address": (eve, { picture }) => getDownloadURL(pictureRef(eve.pictures, picture)),

  'see a picture by its name alone': visit(({ picture }) => `v0/b/orvelle/o/${encodeURIComponent(picture)}?alt=media`),

  'read the outbox': visit(({ ann }) => `outbox?key=${ann}`),
  'sign in by guessing': visit(() => 'google/v2/index.html', {
    action: 'sign-in',
    email: 'ann@example.com',
    password: 'ann123',
  }),
  'prove an address with another token': async (eve, ids) => {
    const token = await eve.accounts.currentUser!.getIdToken()
    await visit(() => `verify?code=${token}`, {})(eve, ids)
  },

  'make an invite to a foreign room': call('generateOrvelleInvite', roomQuery),
  'join the conference': call('getVideoServerConfig2', roomQuery),
  'claim an existing room': call(
    'createOrvelle',
    () => ({}),
    ({ room }) => ({
      orvelle: { id: room, version: '1', createdAt: 'now', name: 'Mine' },
    }),
  ),
  'befriend a stranger': call(
    'friendRequest',
    () => ({}),
    ({ ann }) => ({ friendUid: ann }),
  ),
  'accept what nobody asked': call(
    'friendRequestAnswer',
    () => ({}),
    ({ ann }) => ({
      requesterUid: ann,
      status: 'accepted',
    }),
  ),
}

test('a stranger who knows every id gets nothing and changes nothing', async () => {
  const { people, cloud, port } = await startTestCloud()
  const [ann, bob, eve] = (await people('Ann', 'Bob', 'Eve')) as [Person, Person, Person]
  const room = await makeRoom([ann, bob])
  await set(ref(ann.realtime, `orvelle-sessions/${room.id}/active/a1`), { uid: ann.uid })
  await set(ref(ann.realtime, `users-online/${ann.uid}/laptop`), { online: true })
  const config = await ann.call('getVideoServerConfig2', { 'orvelle-id': room.id })
  const { endpointId: endpoint } = (await config.json()) as { endpointId: string }
  const picture = `img/${ann.uid}/2026`
  await uploadString(
    pictureRef(ann.pictures, picture),
    'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAAB',
    'data_url',
  )
  const members = [ann.uid, bob.uid]
  cloud.documents.put('calls2/call', {
    createdBy: ann.uid,
    caller: { uid: ann.uid },
    status: 'pending',
    ...times,
    ...{
      orvelle: { id: randomUUID(), name: 'Orvelle', creator: ann.uid, members, ephemeral: true },
      users: { [bob.uid]: { status: 'pending' } },
    },
  })
  const address = `http://127.0.0.1:${port}`
  const ids = { address, ann: ann.uid, bob: bob.uid, room: room.id, invite: room.invite, endpoint, picture }
  const everything = () => [
    ...['users', 'orvelles', 'calls2', 'mail', 'invites', 'session-resources', 'friendships', 'user-management'].map(
      (name) => cloud.documents.list(name).map(({ path, data }) => [path, data]),
    ),
    cloud.realtime.get(`orvelle-sessions/${room.id}`),
    cloud.realtime.get(`users-online/${ann.uid}`),
  ]
  const before = everything()

  const succeeded: string[] = []
  for (const [name, attempt] of Object.entries(attempts)) {
    await attempt(eve, ids).then(
      () => succeeded.push(name),
      () => undefined,
    )
  }
  expect(succeeded).toEqual([])
  const rooms = query(collection(eve.documents, 'orvelles'), where('members', 'array-contains', ann.uid))
  expect((await getDocs(rooms)).size).toBe(0)
  expect(everything()).toEqual(before)
})

test('members keep to their own part of what they share', async () => {
  const { people, cloud } = await startTestCloud()
  const [ann, bob] = (await people('Ann', 'Bob')) as [Person, Person]
  const { id } = await makeRoom([ann, bob])
  const room = doc(bob.documents, 'orvelles', id)
  await updateDoc(room, { name: 'Cellar', favoritedBy: firestore.arrayUnion(bob.uid) })
  await expect(updateDoc(room, { favoritedBy: firestore.arrayUnion(ann.uid) })).rejects.toThrow()
  await expect(updateDoc(room, { members: [bob.uid] })).rejects.toThrow()
  await expect(updateDoc(room, { icon: { type: 'emoji', value: { toString: 1 } } })).rejects.toThrow()
  const callRoom = (id: string) => ({
    id,
    name: 'Orvelle',
    creator: bob.uid,
    members: [bob.uid, ann.uid],
    ephemeral: true,
  })
  const openCallRoom = (id: string) => setDoc(doc(bob.documents, 'orvelles', id), callRoom(id))
  await openCallRoom(newRoom)
  await expect(openCallRoom(`av-${id}`)).rejects.toThrow()
  const caller = { uid: bob.uid, email: 'boss@example.com' }
  const placeCall = (room: string) =>
    addDoc(collection(bob.documents, 'calls2'), {
      ...{ createdBy: bob.uid, caller, status: 'pending', ...times },
      orvelle: callRoom(room),
      users: { [ann.uid]: { status: 'pending' } },
    })
  const placed = await placeCall(newRoom)
  await expect(placeCall(id)).rejects.toThrow()
  await expect
    .poll(() => cloud.documents.get(`user-presence/${ann.uid}`)?.data.calls)
    .toMatchObject({ incoming: [{ call: { caller: { email: bob.email } } }] })
  await expect(updateDoc(placed, { modifiedAt: { toString: 1 } })).rejects.toThrow()
  await set(ref(ann.realtime, `orvelle-sessions/${id}/active/a1`), { uid: ann.uid })
  await expect(remove(ref(bob.realtime, `orvelle-sessions/${id}/active/a1`))).rejects.toThrow()

  await set(ref(ann.realtime, `users-online/${ann.uid}/laptop`), { online: true })
  const annAsBobSees = () => {
    const { friends } = cloud.documents.get(`user-presence/${bob.uid}`)!.data as { friends: Record<string, object> }
    return friends[ann.uid]
  }
  await expect.poll(annAsBobSees).toMatchObject({ status: 'in-session' })
  let gone: Error | undefined
  onValue(
    ref(bob.realtime, `orvelle-sessions/${id}`),
    () => undefined,
    (error) => (gone = error),
  )
  await getDoc(room)
  await bob.call('removeMemberFromOrvelle', { 'orvelle-id': id }, {})
  await set(ref(ann.realtime, `orvelle-sessions/${id}/active/a1/seen`), 1)
  await expect.poll(() => gone?.message).toMatch(/permission/i)
  await expect(getDoc(room)).rejects.toThrow()
  // Both still have the room of the call.
  await expect.poll(annAsBobSees).toMatchObject({ status: 'offline' })
  await expect(placeCall(randomUUID())).rejects.toThrow()
  await expect(updateDoc(placed, { status: 'accepted' })).rejects.toThrow()
  await updateDoc(placed, { status: 'user-cancelled' })
  await expect(updateDoc(placed, { status: 'pending' })).rejects.toThrow()
})

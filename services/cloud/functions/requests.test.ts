import { deflateSync } from 'node:zlib'
import { sendEmailVerification } from 'firebase/auth'
import { expect, test } from 'vitest'
import { firestore, type Person } from '../testing/client.ts'
import { makeRoom } from '../testing/make-room.ts'
import { startTestCloud } from '../testing/test-cloud.ts'

test('functions answer in the form that the application reads', async () => {
  const { people, port } = await startTestCloud()
  const [ann] = (await people('Ann')) as [Person]
  const { id } = await makeRoom([ann])
  const invite = await ann.call('generateOrvelleInvite', { 'orvelle-id': id })
  expect(await invite.text()).toMatch(/^[0-9a-f]{32}$/)

  const address = `http://127.0.0.1:${port}/orvelle/us-central1`
  const method = await fetch(`${address}/getLoginMethodForEmail?email=ann@example.com`)
  expect(await method.json()).toEqual({ type: 'password' })
  const unsigned = await fetch(`${address}/createOrvelle`, { method: 'POST', body: '{}' })
  expect([unsigned.status, await unsigned.json()]).toEqual([401, { error: 'Sign in first' }])

  const token = await ann.accounts.currentUser!.getIdToken()
  const headers = { Authorization: `Bearer ${token}`, 'Content-Encoding': 'deflate' }
  const send = async (name: string, body: Buffer<ArrayBuffer>) =>
    (await fetch(`${address}/${name}`, { method: 'POST', headers, body })).status
  // A measurement is never unpacked, since 16 kB could become 16 MB.
  for (const name of ['sendRTCStatsToTolvane', 'addMetricsEvent']) {
    expect(await send(name, deflateSync('{"records":[]}'))).toBe(200)
    expect(await send(name, Buffer.from('not packed'))).toBe(200)
  }
  expect(await send('createOrvelle', Buffer.from('not packed'))).toBe(400)
})

test('an unverified account gets no room, invite or conference token, and its profile cannot say otherwise', async () => {
  const { people, newcomer, cloud } = await startTestCloud()
  const [[ann], eve] = [(await people('Ann')) as [Person], await newcomer('Eve')]
  const { id, invite } = await makeRoom([ann])
  cloud.documents.patch(`orvelles/${id}`, { members: [ann.uid, eve.uid] })
  for (const name of ['applyOrvelleInvite', 'generateOrvelleInvite', 'getVideoServerConfig2', 'userEmailInvite']) {
    const answer = await eve.call(name, { 'orvelle-id': id, 'invite-id': invite }, { email: ann.email })
    expect(await answer.json(), name).toEqual({ error: 'Verify your address first' })
  }
  const profile = firestore.doc(eve.documents, 'users', eve.uid)
  await expect(firestore.updateDoc(profile, { emailVerified: true })).rejects.toThrow('not allowed')
})

test('a user invited by mail gets a friend request after verifying the address', async () => {
  const { people, newcomer, cloud } = await startTestCloud()
  const [[ann], bob] = [(await people('Ann')) as [Person], await newcomer('Bob')]
  const body = { uid: ann.uid, email: 'Bob@example.com', inviterName: 'Somebody else', appDistribution: 'standard' }
  expect((await ann.call('userEmailInvite', {}, body)).ok).toBe(true)
  const [{ mail }] = cloud.outbox.list() as [ReturnType<typeof cloud.outbox.list>[0]]
  expect(mail).toMatchObject({
    to: bob.email,
    template: { name: 'email_invite_new_user', data: { inviterName: 'Ann' } },
  })
  expect(cloud.circle.friendship(ann.uid, bob.uid).status).toBe('not-requested')

  await sendEmailVerification(bob.accounts.currentUser!)
  await fetch(cloud.outbox.list()[0]!.mail.template.data.link!, { method: 'POST' })
  expect(cloud.circle.friendship(ann.uid, bob.uid)).toMatchObject({ status: 'requested', requester: ann.uid })
})

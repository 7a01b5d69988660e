import * as auth from 'firebase/auth'
import { expect, onTestFinished, test, vi } from 'vitest'
import { firestore, makeClient } from '../testing/client.ts'
import { startTestCloud } from '../testing/test-cloud.ts'

const codeOf = (work: Promise<unknown>): Promise<string> =>
  work.then(
    () => 'done',
    (error: { code?: string }) => error.code ?? String(error),
  )

/** The link in the newest mail to this address. */
const linkTo = (cloud: Awaited<ReturnType<typeof startTestCloud>>, email: string): string =>
  cloud.cloud.outbox.list().find(({ mail }) => mail.to === email)?.mail.template.data.link ?? 'no mail'

const post = (address: string, fields: Record<string, string>) =>
  fetch(address, { method: 'POST', body: new URLSearchParams(fields) })

test('signing up and in answers with the codes that the application knows', async () => {
  const { port } = await startTestCloud()
  const { accounts, end } = makeClient(port)
  const email = 'ann@example.com'
  const signIn = (password: string) => codeOf(auth.signInWithEmailAndPassword(accounts, email, password))
  expect(await signIn('secret1')).toBe('auth/user-not-found')
  expect(await auth.fetchSignInMethodsForEmail(accounts, email)).toEqual([])
  expect(await codeOf(auth.createUserWithEmailAndPassword(accounts, email, 'short'))).toBe('auth/weak-password')
  const { user } = await auth.createUserWithEmailAndPassword(accounts, 'Ann@Example.com', 'secret1')
  expect(await codeOf(auth.createUserWithEmailAndPassword(accounts, email, 'secret1'))).toBe(
    'auth/email-already-in-use',
  )
  expect(await auth.fetchSignInMethodsForEmail(accounts, email)).toEqual(['password'])
  expect(await signIn('secret1')).toBe('done')
  expect((await user.getIdTokenResult(true)).claims.sub).toBe(user.uid)
  const guesses = await Promise.all(Array.from({ length: 12 }, () => signIn('guess')))
  expect(new Set(guesses)).toEqual(new Set(['auth/wrong-password', 'auth/too-many-requests']))
  await end()
})

test('the link in the mail proves the address, in the profile too', async () => {
  const cloud = await startTestCloud()
  const [ann] = await cloud.people('Ann')
  await auth.sendEmailVerification(ann!.accounts.currentUser!, { url: 'https://example.com/?version=8' })
  expect((await fetch(linkTo(cloud, ann!.email))).status).toBe(200)
  const profile = await firestore.getDoc(firestore.doc(ann!.documents, 'users', ann!.uid))
  expect(profile.get('emailVerified')).toBe(true)
})

test('a new password ends the old sign-ins, and its link works once', async () => {
  const cloud = await startTestCloud()
  const [ann] = await cloud.people('Ann')
  await auth.sendPasswordResetEmail(ann!.accounts, ann!.email)
  const link = linkTo(cloud, ann!.email)
  expect((await post(link, { password: 'new secret' })).status).toBe(200)
  expect((await post(link, { password: 'other secret' })).status).toBe(410)
  expect(await codeOf(ann!.accounts.currentUser!.getIdToken(true))).toBe('auth/user-token-expired')

  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 24 * 3600_000 }) // the clock is set right
  onTestFinished(() => void vi.useRealTimers())
  const { user } = await auth.signInWithEmailAndPassword(ann!.accounts, ann!.email, 'new secret')
  expect(await codeOf(user.getIdToken(true))).toBe('done')
})

test.each(['google', 'openid'])(
  'the %s login page leaves a proof with which the application signs in',
  async (page) => {
    const cloud = await startTestCloud()
    const [ann] = await cloud.people('Ann')
    const address = `http://127.0.0.1:${cloud.port}/${page}/v2/index.html`
    expect(await (await fetch(`${address}?username=%22%3E%3Cscript%3E`)).text()).not.toContain('<script>')
    const answer = await post(address, { email: ann!.email, password: 'Ann has a secret', action: 'sign-in' })
    const id = /orvelle:\/\/auth\/(\w+)/.exec(await answer.text())?.[1]
    const { accounts, documents, end } = makeClient(cloud.port)
    const proof = await firestore.getDoc(firestore.doc(documents, `login-tokens/${id}`))
    const { value } = proof.get('creds') as { value: string | { providerId: string; idToken: string } }
    const signedIn =
      typeof value === 'string'
        ? await auth.signInWithCustomToken(accounts, value)
        : await auth.signInWithCredential(accounts, new auth.OAuthProvider(value.providerId).credential(value))
    expect(signedIn.user.uid).toBe(ann!.uid)
    await firestore.deleteDoc(proof.ref)
    await end()
  },
)

import { once } from 'node:events'
import { expect, onTestFinished, test } from 'vitest'
import { WebSocket } from 'ws'
import type { Person } from '../testing/client.ts'
import { startTestCloud } from '../testing/test-cloud.ts'
import { openLimits, rates } from './limits.ts'
import { RateLimit } from './rate-limit.ts'

const from = (address: string) => ({ 'X-Forwarded-For': address })

/** A request to the accounts from another machine; returns the error's code or "ok". */
async function ask(origin: string, address: string, operation: string, body: object): Promise<string> {
  const answer = await fetch(`${origin}/identitytoolkit.googleapis.com/v1/accounts:${operation}`, {
    method: 'POST',
    headers: from(address),
    body: JSON.stringify(body),
  })
  const { error } = (await answer.json()) as { error?: { message: string } }
  return error?.message.split(' ')[0] ?? 'ok'
}

const times = <Result>(count: number, run: (place: number) => Promise<Result>) =>
  Promise.all(Array.from({ length: count }, (_, place) => run(place)))

test('guesses from one address are stopped, and the owner still signs in from another', async () => {
  const { people, cloud } = await startTestCloud()
  const [{ email }] = (await people('Ann')) as [Person]
  const signIn = (address: string, password: string) =>
    ask(cloud.origin, address, 'signInWithPassword', { email, password })
  await times(100, () => signIn('192.0.2.66', 'guess'))
  expect(await signIn('192.0.2.66', 'Ann has a secret')).toBe('TOO_MANY_ATTEMPTS_TRY_LATER')
  expect(await signIn('192.0.2.1', 'Ann has a secret')).toBe('ok')
})

test("an account's mailbox is not flooded, from however many addresses", async () => {
  const { people, cloud } = await startTestCloud()
  const [{ email }] = (await people('Ann')) as [Person]
  await times(30, (place) =>
    ask(cloud.origin, `192.0.2.${place}`, 'sendOobCode', { requestType: 'PASSWORD_RESET', email }),
  )
  expect(cloud.outbox.list()).toHaveLength(rates.accountMails.perAccount)
})

test('an account holds only so many channels, and gets a closed one back', async () => {
  const { people, port } = await startTestCloud()
  const [ann] = (await people('Ann')) as [Person]
  const cred = await ann.accounts.currentUser!.getIdToken()
  const open = async () => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}/.ws`, { headers: from('192.0.2.1') })
    onTestFinished(() => socket.terminate())
    await once(socket, 'message')
    socket.send(JSON.stringify({ t: 'd', d: { r: 1, a: 'auth', b: { cred } } }))
    return { socket, isSignedIn: String(await once(socket, 'message')).includes('"ok"') }
  }
  const channels = (await times(openLimits.channels.perAccount + 5, open)).filter(({ isSignedIn }) => isSignedIn)
  expect(channels).toHaveLength(openLimits.channels.perAccount)
  channels[0]!.socket.terminate()
  await expect.poll(async () => (await open()).isSignedIn).toBe(true)
})

test('a limit starts anew with its window', () => {
  const limit = new RateLimit(2, 1000)
  expect([0, 1, 999, 1000].map((now) => limit.take('ann', 1, now))).toEqual([true, true, false, true])
})

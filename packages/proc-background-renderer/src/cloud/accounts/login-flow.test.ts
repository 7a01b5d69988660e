import { expect, test } from 'vitest'
import { LoginFlow } from './login-flow.ts'

const browser = async () => {}
const read = async (tokenId: string) => `read ${tokenId}`

test('a token ends the flow, and so do a cancellation, a missing browser and an unreadable token', async () => {
  const flow = new LoginFlow()
  const signIn = flow.run(browser, read)
  flow.receive('t1')
  expect(flow.isOpen).toBe(true)
  expect(await signIn).toBe('read t1')

  const cancelled = flow.run(browser, read)
  flow.cancel()
  expect(flow.isOpen).toBe(false)
  const next = flow.run(browser, read)
  await expect(cancelled).rejects.toThrow('Canceled sign in')
  expect(flow.isOpen).toBe(true)
  flow.receive('t2')
  expect(await next).toBe('read t2')

  const failure = new Error('no browser')
  await expect(flow.run(() => Promise.reject(failure), read)).rejects.toBe(failure)
  const unreadable = flow.run(browser, () => Promise.reject(failure))
  flow.receive('t3')
  await expect(unreadable).rejects.toBe(failure)
  expect(flow.isOpen).toBe(false)
})

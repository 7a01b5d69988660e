// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openPage } from '../testing/test-client.ts'

const store = (text: string) => (document.cookie = `_tv_s=${text};path=/`)
const inTenMinutes = () => Date.now() + 600_000

test('a hidden page that restarts within a session still sends its logs nine hours later', async () => {
  const { start, received } = openPage()
  vi.spyOn(document, 'visibilityState', 'get').mockReturnValue('hidden')
  store(`id=abc&created=${Date.now()}&expire=${inTenMinutes()}&logs=1&aid=me`)
  const { logger } = start()
  logger.info('at once')
  await vi.advanceTimersByTimeAsync(9 * 3600_000)
  logger.info('between sessions')
  logger.info('in the next session')

  const [first, between, next] = await received()
  expect(first).toMatchObject({ session_id: 'abc', usr: { anonymous_id: 'me' } })
  expect([between!.service, between!.session_id]).toEqual(['app', undefined])
  expect(next).toMatchObject({ session_id: expect.stringMatching(/^.{36}$/), usr: { anonymous_id: 'me' } })
})

test('an untracked session stays so, and its logs are dropped', async () => {
  const { start, received } = openPage()
  store(`expire=${inTenMinutes()}&logs=0`)
  start().logger.info('dropped')
  expect(await received()).toEqual([])
  expect(document.cookie).not.toContain('id=')
})

test("pages share one session; a page waits for another's lock, but not for one that was left behind", async () => {
  const { start } = openPage()
  vi.stubGlobal('chrome', {})
  store(`isExpired=1&lock=other--${Date.now()}`)
  const pages = [start(), start()]
  await vi.advanceTimersByTimeAsync(900)
  expect(pages.map((page) => page.getInternalContext())).toEqual([undefined, undefined])
  await vi.advanceTimersByTimeAsync(200)
  const [first, second] = pages.map((page) => page.getInternalContext()?.session_id)
  expect(first).toBeDefined()
  expect([second, document.cookie.includes('lock')]).toEqual([first, false])
})

test("another page's new session ends this one, and the next click joins it", async () => {
  const client = openPage().start()
  store(`id=other&expire=${inTenMinutes()}&logs=1`)
  await vi.advanceTimersByTimeAsync(1000)
  expect(client.getInternalContext()).toBeUndefined()
  window.dispatchEvent(new Event('click'))
  expect(client.getInternalContext()).toEqual({ session_id: 'other' })
})

test('old cookies are taken over as far as they are valid', () => {
  const { start } = openPage()
  for (const cookie of ['_tv=abc', '_tv_l=1', '_tv_r=3']) document.cookie = `${cookie};path=/`
  expect(start().getInternalContext()).toEqual({ session_id: 'abc' })
  expect(document.cookie).not.toContain('rum=')
})

// @vitest-environment jsdom
import { expect, test } from 'vitest'
import { openPage } from '../testing/test-client.ts'

test.each([true, false])('errors from before the start are forwarded if forwarding is on: %s', async (isOn) => {
  const { createClient, messages } = openPage()
  const { init } = createClient()
  globalThis.onerror!('Boom', 'page.js', 1, 2, new Error('boom'))
  globalThis.onunhandledrejection!.call(window, {} as PromiseRejectionEvent)
  init({ forwardErrorsToLogs: isOn })
  expect(await messages()).toEqual(isOn ? ['boom', 'Uncaught "Empty reason"'] : [])
})

test("console calls are forwarded and still shown, but not a logger's own console output", async () => {
  const { start, received, shown } = openPage()
  const client = start({ forwardConsoleLogs: ['warn'], forwardErrorsToLogs: true })
  console.info('not listed')
  console.error('Failed:', new TypeError('bad'))
  client.createLogger('local', { handler: 'console' }).critical('only here')
  expect(await received()).toMatchObject([
    { origin: 'console', message: 'Failed: TypeError: bad', error: { kind: 'TypeError' } },
  ])
  expect(shown).toHaveLength(3)
})

test('failed fetches are logged with the start of their answer, and the page gets what it would have got', async () => {
  const { start, received, pageFetch } = openPage()
  start({ forwardErrorsToLogs: true })
  const failure = new TypeError('no network')
  pageFetch.mockResolvedValueOnce(new Response('x'.repeat(40_000), { status: 503 }))
  expect(await (await fetch('/busy', { method: 'put' })).text()).toHaveLength(40_000)
  pageFetch.mockRejectedValueOnce(failure)
  await expect(fetch('/gone')).rejects.toBe(failure)
  pageFetch.mockResolvedValueOnce(new Response('', { status: 404 }))
  await fetch('/missing')

  expect(await received()).toMatchObject([
    { message: `Fetch error PUT ${location.origin}/busy`, error: { stack: `${'x'.repeat(32_768)}...` } },
    { origin: 'network', http: { method: 'GET', status_code: 0 }, error: { stack: failure.stack } },
  ])
})

test('an aborted XHR is logged once', async () => {
  const { start, messages } = openPage()
  start({ forwardErrorsToLogs: true })
  const xhr = new XMLHttpRequest()
  xhr.open('get', '/slow')
  xhr.send()
  xhr.abort()
  expect(await messages()).toEqual([`XHR error GET ${location.origin}/slow`])
})

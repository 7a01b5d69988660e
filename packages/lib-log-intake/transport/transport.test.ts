// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openPage } from '../testing/test-client.ts'

const query = 'tvsource=browser&tv-api-key=token&tv-evp-origin-version=6.23.0&tv-evp-origin=browser&tv-request-id=ID'

test.each([
  [{}, [`https://intake-logs.example/api/v2/logs?${query}`]],
  [{ usePciIntake: true }, [`https://pci.logs.example/api/v2/logs?${query}`]],
  [{ proxy: '/relay' }, [`${location.origin}/relay?tvforward=${encodeURIComponent(`/api/v2/logs?${query}`)}`]],
  [
    { internalAnalyticsSubdomain: 'own' },
    [`https://own.logs.example/api/v2/logs?${query.split('&').reverse().join('&')}`],
  ],
  [
    { site: 'eu.logs.example', replica: { clientToken: 'token' } },
    [`https://intake-eu-logs.example/api/v2/logs?${query}`, `https://intake-logs.example/api/v2/logs?${query}`],
  ],
])('%j posts to its addresses', async (options, addresses) => {
  const { start, received, intake } = openPage()
  start(options).logger.info('hello')
  await received()
  expect(intake.requests.map(({ url }) => url.replace(/\w{8}(-\w{4}){3}-\w{12}/, 'ID'))).toEqual(addresses)
})

test('batches keep their limits; a large one goes without keep-alive, and an oversized event not at all', async () => {
  const { start, received, intake } = openPage()
  const { logger } = start({ sessionPersistence: 'local-storage', trackAnonymousUser: false })
  for (let count = 0; count < 51; count++) logger.info('a')
  logger.info('b'.repeat(20_000))
  logger.info('c'.repeat(300_000))
  await received()
  const batches = intake.requests.map(({ init }) => [
    String(init.body).split('\n').length,
    init.keepalive,
    init.headers,
  ])
  expect(batches).toEqual([
    [50, true, undefined],
    [1, true, undefined],
    [1, false, undefined],
  ])
})

test('a page that goes away hands its batch to a beacon', () => {
  const { start } = openPage()
  const sendBeacon = vi.fn((_url: string, _data: string) => true)
  vi.stubGlobal('navigator', { userAgent: '', sendBeacon })
  start().logger.info('last words')
  window.dispatchEvent(new Event('pagehide'))
  expect(sendBeacon.mock.calls[0]![1]).toContain('last words')
})

test('while the intake is down it is asked rarely, at most 20 MiB wait, and they arrive afterwards', async () => {
  const { start, messages, intake } = openPage()
  const { logger } = start()
  intake.status = 503
  for (let count = 0; count < 110; count++) logger.info('x'.repeat(200_000))
  await vi.advanceTimersByTimeAsync(10 * 60_000)
  expect(intake.requests.length).toBeLessThan(20)

  intake.status = 202
  await vi.advanceTimersByTimeAsync(60_000)
  const arrived = await messages()
  expect(arrived.pop()).toBe('Reached max logs events size queued for upload: 20MiB')
  expect(arrived).toHaveLength(104)
})

test.each([403, 503])('a delivery fails with the status %i, and the next one waits for no pause', async (status) => {
  const { start, intake } = openPage()
  const client = start()
  intake.status = status
  client.logger.info('first')
  await expect(client.deliver()).rejects.toThrow(`status ${status}`)

  intake.status = 202
  for (let count = 0; count < 300; count++) client.logger.info('later')
  await client.deliver()
  expect(intake.requests.flatMap(({ init }) => String(init.body).match(/"later"/g) ?? [])).toHaveLength(300)
})

test('a refused batch is not sent again', async () => {
  const { start, intake } = openPage()
  intake.status = 403
  start().logger.info('hello')
  await vi.advanceTimersByTimeAsync(5 * 60_000)
  expect(intake.requests).toHaveLength(1)
})

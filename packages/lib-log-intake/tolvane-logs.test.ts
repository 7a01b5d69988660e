// @vitest-environment jsdom
import { expect, test, vi } from 'vitest'
import { openPage } from './testing/test-client.ts'

test('an event merges the page, the session, the contexts and the call, with maps as objects', async () => {
  const { start, received } = openPage()
  const client = start({ env: 'a,b' })
  client.setGlobalContext({ release: { version: '1' } })
  client.setUser({ id: 7 })
  client.setAccount({ name: 'without an id' })
  const logger = client.createLogger('rooms', { context: { logger: 'mine' }, level: 'info' })
  const context = new Map<string, unknown>([['view', new Map([['url', 'main']])]])
  logger.debug('too low')
  logger.error(
    'failed',
    context,
    Object.assign(new Error('broken', { cause: new Error('why') }), { tv_context: { a: 1 } }),
  )
  logger.info('polluting', JSON.parse('{"__proto__":{"isAdmin":true}}'))

  const [event, second] = await received()
  const id = client.getInternalContext()!.session_id
  expect(event).toEqual({
    view: { referrer: '', url: 'main' },
    service: 'app',
    session_id: id,
    session: { id },
    usr: { id: '7', anonymous_id: expect.any(String) },
    release: { version: '1' },
    date: Date.now() - 30_000,
    message: 'failed',
    status: 'error',
    origin: 'logger',
    logger: { name: 'rooms' },
    error: expect.objectContaining({
      kind: 'Error',
      message: 'broken',
      causes: [expect.objectContaining({ message: 'why' })],
    }),
    a: 1,
    tvtags: 'sdk_version:6.23.0,env:a_b,service:app',
  })
  expect([second!.message, 'isAdmin' in {}]).toEqual(['polluting', false])
})

test.each<[object, string]>([
  [{ clientToken: '' }, 'Client Token is not configured, we will not send any data.'],
  [
    { site: 'elsewhere.test' },
    'Site should be a valid Tolvane site. More details: https://docs.example/getting_started/site/.',
  ],
  [{ telemetrySampleRate: 101 }, 'Telemetry Sample Rate should be a number between 0 and 100'],
  [{ service: 5 }, 'Service must be defined as a string'],
  [{ allowedTrackingOrigins: ['https://other.test', /^ftp:/] }, 'SDK initialized on a non-allowed domain.'],
  [{ trackingConsent: 'maybe' }, 'Tracking Consent should be either "granted" or "not-granted"'],
  [
    { forwardConsoleLogs: ['warn', 'foo'] },
    'Forward Console Logs should be "all" or an array with allowed values "log", "debug", "info", "warn", "error"',
  ],
])('%j keeps the client from starting until a good configuration comes', async (options, fault) => {
  const { createClient, shown, messages } = openPage()
  const { client, init } = createClient()
  init(options).logger.info('early')
  expect([client.isStarted(), shown]).toEqual([false, [`Tolvane Browser SDK: ${fault}`]])
  init()
  expect(await messages()).toEqual(['early'])
})

test('without consent the latest 500 logs wait, with the time and the user of their moment', async () => {
  const { start, received } = openPage()
  const client = start({ trackingConsent: 'not-granted' })
  const date = Date.now()
  client.setUser({ id: 'ann' })
  for (let count = 0; count <= 500; count++) client.logger.info(`${count}`)
  client.setUser({ id: 'bob' })
  expect(await received()).toEqual([])

  client.setTrackingConsent('granted')
  client.setTrackingConsent('not-granted')
  client.logger.info('after the withdrawal')
  const events = await received()
  expect(events).toHaveLength(500)
  expect(events[0]).toMatchObject({ message: '1', date, usr: { id: 'ann' } })
  expect(document.cookie).toBe('_tv_s=isExpired=1')
})

test('beforeSend can change and drop events, and loses none by throwing', async () => {
  const { start, messages } = openPage()
  const { logger } = start({
    beforeSend(event) {
      if (event.message === 'throw') throw new Error('oops')
      event.message += '!'
      return event.message !== 'drop!'
    },
  })
  for (const message of ['keep', 'drop', 'throw']) logger.info(message)
  expect(await messages()).toEqual(['keep!', 'throw'])
})

test('a status has 3000 events a minute, not counting an upload', async () => {
  const { start, received } = openPage()
  const { logger } = start()
  for (let count = 0; count < 10; count++) logger.info('line', { uploadId: 'u' })
  for (let count = 0; count < 3005; count++) logger.info('flood')
  await vi.advanceTimersByTimeAsync(60_000)
  logger.info('later')
  const events = await received()
  expect(events.filter(({ message }) => message === 'flood')).toHaveLength(3000)
  expect(events.slice(-2)).toMatchObject([
    { origin: 'agent', message: 'Reached max number of infos by minute: 3000' },
    { message: 'later' },
  ])
})

test('contexts are stored for later pages when that is asked for', () => {
  const { start } = openPage()
  start({ storeContextsAcrossPages: true }).setUserProperty('id', 'ann')
  expect(start({ storeContextsAcrossPages: true }).getUser()).toEqual({ id: 'ann' })
})

test.each([
  ['logs.example', ['configuration', 'usage']],
  ['gov.logs.example', []],
])('internal telemetry on %s sends each event once: %j', async (site, types) => {
  const { start, received } = openPage()
  const client = start({
    site,
    telemetrySampleRate: 100,
    telemetryConfigurationSampleRate: 100,
    telemetryUsageSampleRate: 100,
  })
  client.setTrackingConsent('granted')
  client.setTrackingConsent('granted')
  expect(await received('rum')).toMatchObject(
    types.map((type) => ({ service: 'browser-logs-sdk', telemetry: { type } })),
  )
})

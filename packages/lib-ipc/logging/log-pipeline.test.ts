import { beforeEach, expect, test, vi } from 'vitest'
import { startErrorReports } from './error-report-client.ts'
import { buildPipeline } from './log-pipeline.ts'
import { errorTrackingKey, LogLevel, type LogRecord, tolvaneContextKey } from './log-record.ts'
import { Logger } from './logger.ts'

const written = vi.hoisted((): [level: string, text: string][] => [])
vi.mock('./log-writer.ts', () => ({ writeLog: (...line: [string, string]) => written.push(line) }))

const captureException = vi.fn()
startErrorReports(() =>
  Promise.resolve({ captureException, captureMessage: vi.fn(), setTag: vi.fn(), addBreadcrumb: vi.fn() }),
)

const uploaded: LogRecord[] = []
const logger = Logger.create(buildPipeline({ processLog: (record) => uploaded.push(record) }))

beforeEach(() => {
  written.length = uploaded.length = 0
})

test('a tracked error is printed with its stack, reported with the details, and uploaded without its stack', async () => {
  const error = Object.assign(new Error('boom'), { code: 'E1', accessToken: 'x' })
  const context = { roomId: 'r1', attempt: 2, password: 'x', [errorTrackingKey]: error }
  logger.namespace(['orvelle', 'session-api']).warn('Join failed', context)

  const details = 'roomId="r1" attempt=2 password="[redacted]"'
  const [level, text] = written[0]!
  expect(level).toBe('warn')
  const [first, second, ...stack] = text.split('\n')
  expect([first, second]).toEqual([`[orvelle.session-api] Join failed ${details}`, '| Error: boom'])
  expect(stack.length > 0 && stack.every((line) => line.startsWith('| '))).toBe(true)

  await expect.poll(() => captureException).toHaveBeenCalledOnce()
  const [report, hint] = captureException.mock.calls[0]!
  expect(report).toMatchObject({ message: 'Join failed', cause: { message: 'boom', accessToken: '[redacted]' } })
  expect(hint.contexts).toEqual({
    variables: { roomId: 'r1', attempt: 2, password: '[redacted]' },
    log: { owner: 'orvelle:session-api', level: 'warn' },
  })

  expect(uploaded).toEqual([
    {
      owner: ['orvelle', 'session-api'],
      message: `Join failed ${details}`,
      level: 'warn',
      context: {
        date: expect.any(Number),
        view: { url: 'orvelle://main' },
        error: { code: 'E1', accessToken: '[redacted]', kind: 'Error', message: 'boom', origin: 'custom' },
      },
    },
  ])
})

test('the uploaded context is not printed and its own date wins', () => {
  logger.info('Changing shared display.', { [tolvaneContextKey]: { reason: 'moved', date: 7 } })
  expect(written).toEqual([['info', 'Changing shared display.']])
  expect(uploaded[0]!.context).toEqual({ date: 7, view: { url: 'orvelle://main' }, reason: 'moved' })
})

test('debug records are printed but never uploaded', () => {
  logger.processLog(LogLevel.Debug, 'details', { list: [1, null], map: { a: true }, missing: undefined })
  expect(written).toEqual([['debug', 'details list=[1,null] map={"a":true} missing=undefined']])
  expect(uploaded).toEqual([])
})

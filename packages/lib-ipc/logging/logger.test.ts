import { expect, onTestFinished, test, vi } from 'vitest'
import { DebugBackend } from './debug-backend.ts'
import { LogFilter, LogProcessorGroup } from './log-processors.ts'
import { errorTrackingKey, type LogRecord } from './log-record.ts'
import { Logger } from './logger.ts'

function recordingLogger() {
  const records: LogRecord[] = []
  return { records, logger: Logger.create({ processLog: (record) => records.push(record) }) }
}

test('a record contains the owner path, the level and a context', () => {
  const { records, logger } = recordingLogger()
  logger.warn('bare', null)
  logger.namespace('orvelle').namespace(['a', 'b']).info('owned', { x: 1 })
  expect(records).toEqual([
    { owner: [], message: 'bare', level: 'warn', context: {} },
    { owner: ['orvelle', 'a', 'b'], message: 'owned', level: 'info', context: { x: 1 } },
  ])
})

test('later default contexts win over earlier ones, the record over all, and the earliest keys stay first', () => {
  const { records, logger } = recordingLogger()
  const derived = logger.withContext({ a: 1, b: 1 }).withContext({ b: 2, c: 2 }).namespace('x')
  derived.info('', { c: 3 })
  expect(Object.entries(records[0]!.context)).toEqual([
    ['a', 1],
    ['b', 2],
    ['c', 3],
  ])
})

test('the processor added last sees a record first, and a group passes the same record to each processor', () => {
  const { records, logger } = recordingLogger()
  const filtered = logger
    .withContext({ secret: true })
    .withMiddleware(
      (next) => new LogFilter(({ context }) => !('secret' in context), new LogProcessorGroup([next, next])),
    )
  filtered.info('passes')
  filtered.info('dropped', { secret: false })
  expect(records.map(({ message }) => message)).toEqual(['passes', 'passes'])
})

test('a message that others cause at any rate is logged once a second', () => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const { records, logger } = recordingLogger()
  const limited = logger.oncePerSecond()
  for (const atMs of [0, 900, 1000, 1100]) {
    vi.advanceTimersByTime(atMs - performance.now())
    for (const message of ['refused', 'dropped']) limited.warn(message, { atMs })
  }
  expect(records.map(({ message, context }) => [message, context.atMs])).toEqual([
    ['refused', 0],
    ['dropped', 0],
    ['refused', 1000],
    ['dropped', 1000],
  ])
})

test('a report tracks the error, and also prints a cause that is no error', () => {
  const { records, logger } = recordingLogger()
  const error = new Error('broken')
  logger.report('failed', error, { id: 1 })
  logger.report('failed', 'timeout', { id: 1 }, 'warn')
  expect(records.map(({ level, context }) => [level, context])).toEqual([
    ['error', { id: 1, [errorTrackingKey]: error }],
    ['warn', { id: 1, error: 'timeout', [errorTrackingKey]: 'timeout' }],
  ])
  logger.report('late')
  expect(errorTrackingKey in records[2]!.context).toBe(true)
})

test('errorIfFails and warnIfFails return the result, or log the failure and return undefined', async () => {
  const { records, logger } = recordingLogger()
  const error = new Error('broken')
  const fail = () => {
    throw error
  }
  expect(await logger.errorIfFails('succeeded', () => 1)).toBe(1)
  expect(await logger.errorIfFails('threw', fail)).toBeUndefined()
  expect(await logger.errorIfFails('rejected', Promise.reject('timeout'))).toBeUndefined()
  expect(await logger.warnIfFails('warned', fail)).toBeUndefined()
  expect(records.map(({ level, message, context }) => [level, message, context])).toEqual([
    ['error', 'threw', { [errorTrackingKey]: error }],
    ['error', 'rejected', { error: 'timeout', [errorTrackingKey]: 'timeout' }],
    ['warn', 'warned', { error: 'Error: broken' }],
  ])
})

test('the debug backend prints with one function for each namespace, and leaves out a context without texts', () => {
  const lines: unknown[][] = []
  const makePrinter = vi.fn(
    (namespace: string) =>
      (...words: unknown[]) =>
        void lines.push([namespace, ...words]),
  )
  const logger = Logger.create(new DebugBackend(makePrinter)).namespace(['orvelle', 'x'])
  logger.info('started')
  logger.info('again', { id: 1 })
  logger.report('failed', new Error('broken'), {}, 'warn')
  expect(lines).toEqual([
    ['orvelle:x', 'started'],
    ['orvelle:x', 'again', { id: 1 }],
    ['orvelle:x:warn', 'failed'],
  ])
  expect(makePrinter).toHaveBeenCalledTimes(2)
})

import { expect, test, vi } from 'vitest'
import { IpcLogUploader } from './ipc-log-uploader.ts'
import type { LogRecord } from './log-record.ts'
import { Logger } from './logger.ts'
import { TolvaneBackend } from './tolvane-backend.ts'

test('a failing upload is logged once, not uploaded itself, and the next records try again in one message', async () => {
  const records: LogRecord[] = []
  const uploadLog = vi.fn(() => Promise.reject(new Error('lost on the way')))
  const connect = vi
    .fn(() => ({ uploadLog }))
    .mockImplementationOnce(() => {
      throw new Error('no window')
    })
  const logger = Logger.create({
    processLog(record) {
      records.push(record)
      uploader.processLog(record)
    },
  })
  const uploader = new IpcLogUploader(connect, logger)

  logger.info('first')
  await Promise.resolve()
  logger.info('second')
  logger.info('third')
  await Promise.resolve()
  expect(records.map(({ message, context }) => [message, context])).toEqual([
    ['first', {}],
    ['Failed to send log message over IPC', { failedLogMessage: 'first', errorMessage: 'no window' }],
    ['second', {}],
    ['third', {}],
  ])
  expect(uploadLog.mock.calls).toEqual([records.slice(2)])
})

test('the log intake gets one logger for each owner path', () => {
  const log = vi.fn()
  const createLogger = vi.fn(() => ({ log }))
  const StatusType = { debug: 0, info: 1, warn: 2, error: 3 }
  const logger = Logger.create(new TolvaneBackend({ tolvaneLogs: { createLogger }, StatusType })).namespace('orvelle')
  logger.namespace('a').error('x', { n: 1 })
  logger.namespace('a').info('y')
  logger.namespace('b').info('z')
  expect(createLogger.mock.calls).toEqual([['orvelle.a'], ['orvelle.b']])
  expect(log.mock.calls).toEqual([
    ['x', { n: 1 }, 3],
    ['y', {}, 1],
    ['z', {}, 1],
  ])
})

import { expect, test, vi } from 'vitest'
import { errorReportOptions } from './error-report-options.ts'
import { Logger } from './logger.ts'

const processLog = vi.fn()
const settings = { errorReportAddress: '', blockedErrorText: 'harmless', blockedErrorFile: 'loader.js' }
const { beforeBreadcrumb, beforeSend } = errorReportOptions(settings, Logger.create({ processLog }))

const exception = (value: string, ...files: string[]) => ({
  value,
  stacktrace: { frames: files.map((filename) => ({ filename })) },
})

test('only the known harmless error is blocked, and only as the first exception of an event', () => {
  const send = (...values: ReturnType<typeof exception>[]) => {
    const event = { type: undefined, exception: { values } }
    return beforeSend(event) === event
  }
  expect(send(exception('harmless', 'app.js', 'loader.js'))).toBe(false)
  expect(processLog.mock.calls).toMatchObject([
    [{ level: 'info', context: { value: 'harmless', filename: 'loader.js' } }],
  ])
  expect(send(exception('harmless', 'loader.js', 'app.js'))).toBe(true)
  expect(send(exception('other', 'loader.js'), exception('harmless', 'loader.js'))).toBe(true)
  expect(send()).toBe(true)
})

test('breadcrumbs contain no web requests and no secrets', () => {
  expect(beforeBreadcrumb({ category: 'fetch' })).toBeNull()
  const printed = { category: 'console', data: { arguments: [{ idToken: 'x' }] } }
  expect(beforeBreadcrumb(printed)).toEqual({ category: 'console', data: { arguments: [{ idToken: '[redacted]' }] } })
})

// @vitest-environment jsdom
import { logUncaughtErrors } from '@orvelle/lib-ipc/logging/log-uncaught-errors.ts'
import { expect, test, vi } from 'vitest'
import { logger } from './logger.ts'
import { uncaughtErrors } from './uncaught-errors.ts'

test('uncaught errors are logged with their place, and without what they quote of the conversation', () => {
  const log = vi.spyOn(logger, 'error')
  logUncaughtErrors(uncaughtErrors)
  const error = new SyntaxError('"see you\nat noon" is not valid JSON')
  dispatchEvent(new ErrorEvent('error', { error }))
  dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason: error }))
  dispatchEvent(Object.assign(new Event('unhandledrejection'), { reason: 'see you at noon' }))
  dispatchEvent(new ErrorEvent('error', { message: 'ResizeObserver loop completed' }))

  const place = String.raw`SyntaxError\n +at .*uncaught-errors\.test\.ts:\d+:\d+`
  expect(log.mock.calls.map(([line]) => line)).toEqual([
    expect.stringMatching(String.raw`^\[CHAT\] Uncaught error: ${place}`),
    expect.stringMatching(String.raw`^\[CHAT\] Unhandled promise rejection: ${place}`),
    '[CHAT] Unhandled promise rejection: string',
  ])
  expect(log.mock.calls.join()).not.toContain('noon')
})

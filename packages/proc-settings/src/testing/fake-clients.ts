import { rootLogger } from '@orvelle/lib-ipc/logging/logger.ts'
import { memoize, noop } from 'es-toolkit'
import { type Mock, vi } from 'vitest'

// Takes the place of `clients.ts`. Every operation is a mock that resolves with nothing unless a test says otherwise.
function fakeService(): Record<string, Mock> {
  const operation = memoize((_name: string | symbol) => vi.fn(async () => {}))
  return new Proxy({}, { get: (_target, name) => operation(name) })
}

export const analytics = memoize(fakeService)
export const auth = memoize(fakeService)
export const cloud = memoize(fakeService)
export const collection = memoize(fakeService)
export const config = memoize(fakeService)
export const frontend = memoize(fakeService)
export const sessionApi = memoize(fakeService)
export const sessionWindow = memoize(fakeService)

export const app = fakeService()
export const desktop = fakeService()
export const menus = fakeService()
export const system = fakeService()
export const updater = fakeService()
export const windows = fakeService()
export const ownWindow = fakeService()
export const logger = Object.assign(rootLogger.namespace('test'), { info: vi.fn(), warn: vi.fn() })

export const tellAnalytics = noop
export const showErrorBox = vi.fn()

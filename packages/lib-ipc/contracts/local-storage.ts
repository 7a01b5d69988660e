import { call, service, value } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** The pages' local storage, for the main process, which has none. */
export const localStorageService = service('local-storage', {
  setItem: call<(key: string, value: string) => Promise<void>>(),
  clear: call<() => Promise<void>>(),

  // Served, but not called by any other process.
  getItem: call<(key: string) => Promise<string | null>>(),
  removeItem: call<(key: string) => Promise<void>>(),
  key: call<(index: number) => Promise<string | null>>(),
  length: value<number>(),
})

export const localStorageClient = windowHosted(localStorageService, 'main', { timeoutMs: 30_000 })

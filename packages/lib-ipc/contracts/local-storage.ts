import { defineService } from '../rpc/service-descriptor.ts'
import { windowHosted } from '../rpc/window-hosted.ts'

/** The pages' local storage, for the main process, which has none. */
export interface LocalStorage {
  setItem(key: string, value: string): Promise<void>
  getItem(key: string): Promise<string | null>
  removeItem(key: string): Promise<void>
  clear(): Promise<void>
  key(index: number): Promise<string | null>
  length: number
}

export const localStorageService = defineService<LocalStorage>('local-storage', {
  setItem: 'function',
  getItem: 'function',
  removeItem: 'function',
  clear: 'function',
  key: 'function',
  length: 'value',
})

export const localStorageClient = windowHosted(localStorageService, 'main', { timeoutMs: 30_000 })
